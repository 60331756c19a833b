import { flushPromises, mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import type { Material } from './materialClient.ts'
import MaterialPreviewDialog from './MaterialPreviewDialog.vue'

it('says when a material can no longer be shown', async () => {
  const material = { name: '门口.png', assetType: 'Image', ossUrl: 'https://files.example/gone.png' } as Material
  const dialog = mount(MaterialPreviewDialog, { props: { material }, attachTo: document.body })
  await flushPromises()
  document.querySelector('.stage img')!.dispatchEvent(new Event('error'))
  await flushPromises()
  expect(document.querySelector('.stage')!.textContent).toContain('素材暂时无法打开')
  dialog.unmount()
})
