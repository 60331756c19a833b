import { expect, it } from 'vitest'
import { rememberFocus } from './rememberFocus.ts'

it('gives the focus back to whoever was about to write, also when one cover followed upon another', () => {
  const [composer, film, guide] = Array.from({ length: 3 }, () => {
    const field = document.createElement('input')
    document.body.append(field)
    return field
  })
  composer!.focus()
  const afterFilm = rememberFocus()
  film!.focus()
  const afterGuide = rememberFocus()
  guide!.focus()
  film!.remove()
  afterFilm()
  expect(document.activeElement).toBe(guide)
  guide!.remove()
  afterGuide()
  expect(document.activeElement).toBe(composer)
})
