import { expect, it } from 'vitest'
import { buildFormattedCopy } from './formattedCopy.ts'

it('is a table for Word and Excel, in which no number changes', () => {
  const cells = ['¥1,234.50', '(1,200)', '12.5%', '2026-03-05', '1-2', '007', '6222021234567890123']
  const html = buildFormattedCopy(`**账**\n\n|${cells.join('|')}|\n|${'---|'.repeat(cells.length)}\n|${cells.join('|')}|\n\n![图](createContent/a.png)`)
  const template = document.createElement('template')
  template.innerHTML = html
  expect([...template.content.querySelectorAll('td')].map((cell) => [cell.textContent, cell.hasAttribute('style')]))
    .toEqual(cells.map((cell, index) => [cell, index > 3]))
  expect([template.content.querySelector('table')!.getAttribute('border'), template.content.querySelector('img')]).toEqual(['1', null])
})
