/*
 * Checks the arithmetic of the image export: the estimate, the box that is asked for and the
 * options handed to the provider's code. The cases share one three-band picture and override what
 * each of them is about.
 */
import { expect, test } from 'vitest'
import type { Bbox } from '@/core/r/protocol'
import type { ImageExportInfo } from './contract'
import { DEFAULT_IMAGE_CHOICE, downloadOptions, estimateImageExport, fmtMb, fmtRes } from './image-export'

const PICTURE: ImageExportInfo = { serviceUrl: '', name: '', bandCount: 3, pixelType: 'U8', chunkPx: 2048 }

// The expected text lists width, height, requests, megabytes and resolution. In the second case a
// box of 10 by 5 degrees at 8192 pixels gives 8192 by 4096, thus 4 × 2 = 8 requests, and 8192 ×
// 4096 × 3 bytes make 101 MB. The last case shows that the short side never falls to zero pixels.
test.each<[Bbox, number, Partial<ImageExportInfo>, string]>([
  [[0, 0, 2, 1], 2048, {}, '2048 1024 1 6.3 MB 109 m/px'],
  [[0, 40, 10, 45], 8192, {}, '8192 4096 8 101 MB 100 m/px'],
  [[0, 0, 1, 1], 16384, { bandCount: 1, pixelType: 'F32', chunkPx: 1e6 }, '16384 16384 1 1.1 GB 6.8 m/px'],
  [[-10, 50, -9, 52], 4096, { bandCount: 1, pixelType: undefined }, '2048 4096 2 34 MB 34 m/px'],
  [[-180, 0, 180, 0.001], 64, {}, '64 1 1 0.0 MB 626.2 km/px'],
])('the estimate for %j at %i pixels', (box, size, info, expected) => {
  const {
    pxW,
    pxH,
    chunks,
    megabytes = 0,
    metersPerPx = 0,
  } = estimateImageExport(box, size, { ...PICTURE, ...info }) ?? {}
  expect([pxW, pxH, chunks, fmtMb(megabytes), fmtRes(metersPerPx)].join(' ')).toBe(expected)
})

// The default choice asks for the view, so these boxes go through `exportView`; a null view falls
// back to the service's extent.
test.each<[string, Bbox | null, Bbox | undefined, Bbox | null]>([
  ['one world to the east', [275, 33, 285, 37], undefined, [-85, 33, -75, 37]],
  ['two worlds to the west', [-715, 1, -705, 2], [-180, -90, 180.1, 90], [5, 1, 15, 2]],
  ['across the date line', [160, 1, 190, 2], undefined, [160, 1, 180, 2]],
  ['wider than the world', [-300, -80, 400, 80], undefined, [-180, -80, 180, 80]],
  ['over a grid from 0 to 360', [275, 33, 285, 37], [0, -90, 359.9, 90], [275, 33, 285, 37]],
  ['absent', null, [1, 2, 3, 4], [1, 2, 3, 4]],
  ['absent, as is the extent', null, undefined, null],
])('the box of a view that is %s', (_, view, extent4326, box) => {
  expect(downloadOptions({ ...PICTURE, extent4326 }, DEFAULT_IMAGE_CHOICE, view).bbox).toEqual(box)
})

test('a large export may make the requests it needs, and only a service with times gets one', () => {
  const choice = { extent: 'full', size: 16384, time: ' 2020-01-01 ' } as const
  const square: ImageExportInfo = { ...PICTURE, extent4326: [0, 0, 1, 1] }
  // 16384 pixels in chunks of 2048 make 8 × 8 = 64 requests, and the spare 8 bring the limit to
  // 72.
  expect(downloadOptions(square, choice, [5, 5, 9, 6])).toEqual({ bbox: [0, 0, 1, 1], size: 16384, maxTiles: 72 })
  expect(downloadOptions({ ...PICTURE, time: {} }, choice, null)).toEqual({
    bbox: null,
    size: 16384,
    time: '2020-01-01',
  })
})
