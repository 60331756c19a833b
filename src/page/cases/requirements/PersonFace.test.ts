import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import PersonFace from './PersonFace.vue'

it('on a slow line nobody wears the face of whoever was shown before', async () => {
  const face = mount(PersonFace, { props: { name: '周行远', seed: '1', avatar: 'https://files.example/zhou.png' } })
  const before = face.get('img').element
  await face.setProps({ name: '陈知夏', seed: '2', avatar: 'https://files.example/chen.png' })
  expect(face.get('img').element).not.toBe(before)
})
