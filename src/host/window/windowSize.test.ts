import { expect, it } from 'vitest'
import { getOptimalWindowSize, resolveManagedWindowResize } from './windowSize.ts'

const size = (width: number, height: number, minWidth: number, minHeight: number) => ({
  width,
  height,
  minWidth,
  minHeight,
})

it.each([
  ['win32', 1920, 1040, size(1480, 880, 1200, 760)],
  ['win32', 1536, 824, size(1200, 714, 1024, 680)],
  ['win32', 1366, 728, size(1143, 680, 1024, 680)],
  ['win32', 1280, 680, size(1143, 644, 1024, 644)],
  ['win32', 1024, 600, size(1004, 564, 1004, 564)],
  ['darwin', 1920, 1055, size(1480, 800, 1200, 650)],
  ['darwin', 1440, 875, size(1420, 800, 1200, 650)],
  ['darwin', 1280, 775, size(1260, 715, 1072, 615)],
])('%s, work area %d × %d', (platform, width, height, expected) => {
  expect(getOptimalWindowSize({ width, height }, platform)).toEqual(expected)
})

it.each([
  [
    'the login screen on a large Windows display',
    'win32',
    { width: 1920, height: 1040 },
    { width: 1320, height: 750 },
    { width: 1320, height: 760 },
  ],
  [
    'the workbench on a small Mac',
    'darwin',
    { width: 1440, height: 875 },
    { width: 1480, height: 800 },
    { width: 1420, height: 800 },
  ],
  [
    'no wish keeps the size within its bounds',
    'linux',
    { width: 1920, height: 1080 },
    { width: 0, height: 0 },
    { width: 1300, height: 800 },
  ],
])('%s', (_name, platform, workArea, wish, expected) => {
  const current = { width: 1300, height: 900 }
  expect(resolveManagedWindowResize(wish, current, getOptimalWindowSize(workArea, platform))).toMatchObject(expected)
})
