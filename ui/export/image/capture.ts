/** Draws the map afresh at the size of the picture, with its legend and north arrow, and makes a file of it. */
import { getFontEmbedCSS, toSvg } from 'html-to-image'
import type { MapLibreMap } from 'maplibre-gl'
import { clamp } from '@/core/clamp'
import type { PlotFormat } from '@/core/r/protocol'
import { useSpatialStore } from '@/layers/spatial-store'
import type { Renderer } from '../exported-map'

declare module 'maplibre-gl' {
  interface MapLibreMap {
    /** Follows the screen's ratio again. The renderer documents this, but its types leave it out. */
    setPixelRatio(pixelRatio: null): void
  }
}

export type CaptureOptions = { widthPx: number; heightPx: number; dpi: number; format: PlotFormat; marginPx: number }

/** The longest side of a canvas that browsers make. */
const MAX_SIDE = 16_384
/** Of a PDF page: 200 inches. */
const MAX_PAGE_POINTS = 14_400
const PATIENCE_MS = 60_000
/** Below this the encoder halves the resolution of colours, which smears thin lines. */
const JPEG_QUALITY = 1

/** The container's size in CSS pixels while it is captured, and the picture's pixels for each of them. */
type Stage = { width: number; height: number; scale: number }

/** Grown in one direction only, so that all of the view stays in it at the same zoom. */
function stageFor({ clientWidth, clientHeight }: HTMLElement, widthPx: number, heightPx: number): Stage {
  if (!clientWidth || !clientHeight) throw new Error('The map has no size on screen.')
  const scale = Math.min(widthPx / clientWidth, heightPx / clientHeight)
  // Less a rounding error, which would add a pixel.
  const covering = (pixels: number) => Math.ceil(pixels / scale - 1e-6)
  const [width, height] = [covering(widthPx), covering(heightPx)]
  if (Math.max(width, height) > MAX_SIDE) throw new Error('The picture is too narrow for its length.')
  // The renderer rounds its canvas down, where that error would cost one.
  return { width, height, scale: scale + 1e-9 }
}

/** The world's side at zoom 0. */
const WORLD_SIDE = 512

/** In a picture that is wider and higher than the world, the world meets two edges. Returns the undoing. */
function fillWithWorld(map: MapLibreMap, { width, height }: Stage): () => void {
  const [center, zoom, turn] = [map.getCenter(), map.getZoom(), (map.getBearing() * Math.PI) / 180]
  const side = WORLD_SIDE * 2 ** zoom * (Math.abs(Math.cos(turn)) + Math.abs(Math.sin(turn)))
  const growth = Math.min(width, height) / side
  if (growth <= 1) return () => {}
  map.jumpTo({ center: [center.lng, 0], zoom: zoom + Math.log2(growth) })
  return () => map.jumpTo({ center, zoom })
}

/** Lays the container out for the picture. On screen it keeps its place, and shows what it did. Returns the undoing. */
function enterStage(container: HTMLElement, map: MapLibreMap, stage: Stage): () => void {
  const { width, height, scale } = stage
  const { cssText } = container.style
  const shown = container.getBoundingClientRect()
  const [x, y] = [(width - shown.width) / 2, (height - shown.height) / 2]

  const box = { width: `${width}px`, height: `${height}px`, margin: `${-y}px ${-x}px` }
  Object.assign(container.style, { ...box, flex: 'none', clipPath: `inset(${y}px ${x}px)` })
  map.setPixelRatio(scale)
  const restoreView = fillWithWorld(map, stage)

  return () => {
    container.style.cssText = cssText
    map.setPixelRatio(null)
    restoreView()
  }
}

/** Features reach the renderer a frame after they were fetched, so it must rest for several in a row. */
async function untilDrawn(map: MapLibreMap, renderer: Renderer): Promise<void> {
  const deadline = performance.now() + PATIENCE_MS
  for (let quiet = 0; quiet < 3; quiet = map.loaded() && !map.isMoving() && !renderer.isFetching() ? quiet + 1 : 0) {
    if (renderer.getMap() !== map) throw new Error('The map was closed.')
    if (performance.now() > deadline) throw new Error('The map did not finish loading.')
    await new Promise(requestAnimationFrame)
  }
}

/** Shows all of what scrolls in the window, made smaller where the picture is too low for it. Returns the undoing. */
function unfoldLegend(container: HTMLElement, height: number): () => void {
  const legend = container.querySelector<HTMLElement>('[data-export-whole]')
  if (!legend) return () => {}
  const { position, offsetY } = useSpatialStore.getState().legendSettings
  const boxes = [legend, ...legend.querySelectorAll('ul')].map((box) => ({ box, cssText: box.style.cssText }))
  for (const { box } of boxes) box.style.maxHeight = 'none'
  const scale = Math.min(1, (height - 2 * offsetY) / legend.offsetHeight)
  Object.assign(legend.style, { transform: `scale(${scale})`, transformOrigin: position.replace('-', ' ') })
  return () => {
    for (const { box, cssText } of boxes) box.style.cssText = cssText
  }
}

let embeddedFonts: string | undefined

/** What lies over the map, as a drawing on a clear ground; null when nothing does. */
async function drawOverlays(container: HTMLElement, map: MapLibreMap, { width, height }: Stage) {
  const filter = (node: Node) =>
    !(node instanceof Element && (node.hasAttribute('data-export-hide') || node.contains(map.getCanvas())))
  if (![...container.children].some(filter)) return null
  embeddedFonts ??= await getFontEmbedCSS(container)
  const image = new Image()
  const foldLegend = unfoldLegend(container, height)
  try {
    image.src = await toSvg(container, {
      ...{ width, height, filter },
      fontEmbedCSS: `${embeddedFonts} * { scrollbar-width: none !important }`,
      style: { margin: '0', clipPath: 'none', background: 'none' },
    })
  } finally {
    foldLegend()
  }
  await image.decode()
  return image
}

/**
 * Paints over the world's copies, all that lies more than half a turn from the view's centre. Along a row of the
 * picture longitude grows evenly, however the map is turned or tilted.
 */
function coverCopies(context: CanvasRenderingContext2D, map: MapLibreMap, { width, height, scale }: Stage) {
  const centre = map.getCenter().lng
  for (let y = 0; y < height * scale; y++) {
    const [start = 0, end = 0] = [0, width].map((x) => map.unproject([x, (y + 0.5) / scale]).lng - centre)
    const edges = [-180, 180].map((edge) => clamp((edge - start) / (end - start), 0, 1) * width * scale)
    const [left, right] = [Math.min(...edges), Math.max(...edges)]
    context.fillRect(0, y, left, 1)
    context.fillRect(right, y, width * scale - right, 1)
  }
}

async function drawPicture(
  container: HTMLElement,
  renderer: Renderer,
  { widthPx, heightPx, marginPx }: CaptureOptions,
) {
  const map = renderer.getMap()
  const canvas = Object.assign(document.createElement('canvas'), { width: widthPx, height: heightPx })
  // In main memory, where the encoders read it.
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!map || !context) throw new Error('The map is not drawn.')
  const inner = [marginPx, marginPx, widthPx - 2 * marginPx, heightPx - 2 * marginPx] as const
  const stage = stageFor(container, inner[2], inner[3])

  const leaveStage = enterStage(container, map, stage)
  try {
    const { layers } = useSpatialStore.getState()
    const [early] = await Promise.all([drawOverlays(container, map, stage), untilDrawn(map, renderer)])
    // A database layer's legend follows the features that it has fetched meanwhile.
    const overlays = layers === useSpatialStore.getState().layers ? early : await drawOverlays(container, map, stage)
    context.fillStyle = '#ffffff'
    context.fillRect(0, 0, widthPx, heightPx)
    context.rect(...inner)
    context.clip()
    context.fillStyle = getComputedStyle(container).backgroundColor
    context.fillRect(...inner)
    // Pixel for pixel, unless the graphics driver gave the renderer a smaller canvas.
    const [width, height] = [Math.floor(stage.width * stage.scale), Math.floor(stage.height * stage.scale)]
    context.translate(marginPx, marginPx)
    context.drawImage(map.getCanvas(), 0, 0, width, height)
    coverCopies(context, map, stage)
    if (overlays) context.drawImage(overlays, 0, 0, width, height)
    return canvas
  } finally {
    if (renderer.getMap() === map) leaveStage()
  }
}

async function asPdf(picture: HTMLCanvasElement, [width, height]: [number, number]): Promise<string> {
  const { jsPDF } = await import('jspdf')
  const pdf = new jsPDF({ unit: 'pt', format: [width, height], orientation: width > height ? 'landscape' : 'portrait' })
  return pdf.addImage(picture, 'PNG', 0, 0, width, height, undefined, 'FAST').output('datauristring')
}

/** The whole file as a data URI. The margin is white, and part of the size. */
export async function captureMapContainer(
  container: HTMLElement,
  renderer: Renderer,
  options: CaptureOptions,
): Promise<string> {
  const { widthPx, heightPx, dpi, format, marginPx } = options
  const page: [number, number] = [(widthPx / dpi) * 72, (heightPx / dpi) * 72]
  if (Math.max(widthPx, heightPx) > MAX_SIDE) throw new Error(`A side can have at most ${MAX_SIDE} pixels.`)
  if (marginPx < 0) throw new Error('A margin cannot be negative.')
  if (2 * marginPx >= Math.min(widthPx, heightPx)) throw new Error('The margins leave no room for the map.')
  if (format === 'pdf' && Math.max(...page) > MAX_PAGE_POINTS)
    throw new Error('A PDF page can measure at most 200 inches.')

  const picture = await drawPicture(container, renderer, options)
  const uri =
    format === 'pdf'
      ? await asPdf(picture, page)
      : picture.toDataURL(format === 'png' ? 'image/png' : 'image/jpeg', JPEG_QUALITY)
  // A canvas that got no memory says so only by being empty.
  if (dataUriToBase64(uri) === '') throw new Error('There is not enough memory for a picture of this size.')
  return uri
}

export const dataUriToBase64 = (dataUri: string) => dataUri.slice(dataUri.indexOf(',') + 1)
