/*
 * Paints a small landscape for each theme as SVG text. sceneSvg looks up the theme, pal reduces it
 * to six colours, and the theme's entry in SCENES returns its shapes as strings, which are joined
 * over an opaque ground; sceneDataUri makes the result usable as an image source. Coordinates lie
 * in a box 160 wide and 90 high, with y growing downwards. Later strings cover earlier ones, so
 * their order is part of the picture.
 */
import type { ThemeDefinition } from './definition'
import {
  circle,
  cloud,
  crescent,
  dots,
  ellipse,
  ground,
  hill,
  path,
  polygon,
  radialGrad,
  rect,
  skyGrad,
  stroke,
  verticalGrad,
} from './shapes'
import { isThemeId, THEMES, type ThemeId } from './themes'

type ScenePalette = Record<'bg' | 'accent' | 'fg' | 'success' | 'warm' | 'muted', string>

/** Gives the shapes back to front. Gradient ids start with the theme's id, so that all scenes fit in one page. */
type Scene = (p: ScenePalette, id: string) => string[]

/**
 * The scenes' warm colour is the theme's error colour; changing that one also repaints lava,
 * windows and clouds.
 */
function pal({ swatches, palette }: ThemeDefinition): ScenePalette {
  const { accent, success, error, muted } = palette
  return { bg: swatches[0], fg: swatches[2], accent, success, warm: error, muted }
}

const times = (count: number, draw: (i: number) => string) => Array.from({ length: count }, (_, i) => draw(i)).join('')

/**
 * The id given to the gradient and the one in url() must agree, or the ground finds no fill.
 */
const sky = (id: string, p: ScenePalette, bottom: string, opacity: number) =>
  skyGrad(`${id}-sky`, p.bg, bottom, opacity) + ground(`url(#${id}-sky)`)

/**
 * The tip needs a smaller y than the base: fir(10, 12, 70, 48, …) has the corners 4,70 10,48
 * 16,70.
 */
const fir = (x: number, width: number, base: number, tip: number, fill: string, opacity: number) =>
  polygon(`${x - width / 2},${base} ${x},${tip} ${x + width / 2},${base}`, fill, opacity)

// biome-ignore format: a table of left edges and heights
const BUILDINGS = [[6, 40], [24, 55], [40, 30], [54, 60], [70, 44], [86, 64], [104, 36], [120, 58], [136, 48], [150, 68]] as const

/**
 * The pattern follows from position alone, so a scene looks the same each time. For the first
 * building (x 6, height 40, i 0) the rows start at 54 and the columns are 8 and 12: 8 + 54 leaves
 * 2 when divided by 3 and stays dark, 12 + 54 leaves 0 and is lit.
 */
function litWindows(p: ScenePalette, x: number, height: number, i: number): string {
  let windows = ''
  for (let row = 90 - height + 4; row < 86; row += 8) {
    for (let column = x + 2; column < x + 10; column += 4) {
      if ((column + row + i) % 3 === 0) windows += rect(column, row, 2, 2, i % 2 ? p.accent : p.warm)
    }
  }
  return windows
}

/**
 * Rays stand 30 degrees apart, so twelve close the circle. Ray 0 runs from 96.0 34.0 to 104.0
 * 34.0, which leaves a gap of 4 around the sun of radius 12 at 80, 34 in the heaven scene.
 */
function sunRay(i: number): string {
  const angle = (i * Math.PI) / 6
  const at = (r: number) => `${(80 + r * Math.cos(angle)).toFixed(1)} ${(34 + r * Math.sin(angle)).toFixed(1)}`
  return `M${at(16)} L${at(24)}`
}

// biome-ignore format: a table of x, y and width
const CODE_LINES = [[14, 14, 40], [24, 26, 22], [50, 26, 70], [14, 38, 30], [24, 50, 54], [82, 50, 60], [14, 62, 20], [24, 74, 46]]

// biome-ignore format: one shape to a line reads as the picture is painted
const SCENES: Record<ThemeId, Scene> = {
  dark: (p, id) => [
    sky(id, p, p.accent, 0.18),
    crescent(120, 26, 13, p.bg, p.fg),
    dots([[16, 14, 0.7], [34, 32, 0.5], [52, 10, 0.8], [70, 26, 0.6], [92, 9, 0.6], [144, 12, 0.7], [148, 40, 0.5]], p.fg),
    hill('M0 62 Q40 46 80 59 T160 54', p.muted, 0.3),
    hill('M0 72 Q45 60 90 72 T160 68', p.accent, 0.25),
  ],
  // The white cap lies exactly on the edges of the middle peak, which at y 50 are at x 68 and 88;
  // move or reshape both together. The last strip starts at 72 and covers the peaks' feet at 74.
  arctic: (p, id) => [
    sky(id, p, p.accent, 0.35),
    dots([[18, 12, 0.6], [52, 8, 0.5], [88, 15, 0.7], [120, 9, 0.5], [146, 17, 0.6]], p.fg),
    path('M0 32 Q40 14 80 29 T160 24 V38 Q120 56 80 42 T0 46 Z', p.accent, 0.18),
    path('M0 48 Q40 32 80 45 T160 40 V52 Q120 68 80 56 T0 60 Z', p.success, 0.16),
    polygon('2,74 34,46 66,74', p.muted, 0.55),
    polygon('44,74 78,40 112,74', p.fg, 0.85),
    polygon('100,74 130,50 160,74', p.muted, 0.6),
    polygon('68,50 78,40 88,50', '#ffffff', 0.75),
    rect(0, 72, 160, 18, p.fg, 0.9),
  ],
  // The back row stands at 10, 30 up to 150 and the front row at 0, 20 up to 160, so front trees
  // fill the gaps and the outermost two are cut by the frame.
  forest: (p, id) => [
    sky(id, p, p.success, 0.4),
    circle(128, 22, 18, p.accent, 0.2),
    circle(128, 22, 11, p.accent, 0.85),
    hill('M0 58 Q40 36 84 52 T160 50', p.muted, 0.35),
    times(8, (i) => fir(10 + 20 * i, 12, 70, 48, p.success, 0.5)),
    times(9, (i) => fir(20 * i, 16, 84, 54, p.accent, 0.9)),
    rect(0, 82, 160, 8, p.success, 0.6),
  ],
  // The glow reaches down only to 62 and fades to nothing; elsewhere the ground from sceneSvg
  // shows through.
  volcanic: (p, id) => [
    radialGrad(`${id}-glow`, 25, 70, [0, p.accent, 0.7], [100, p.bg, 0]),
    rect(0, 0, 160, 62, `url(#${id}-glow)`),
    dots([[16, 14, 0.6], [140, 10, 0.7], [150, 32, 0.5]], p.fg),
    polygon('30,90 80,28 130,90', p.muted, 0.75),
    polygon('66,44 80,28 94,44 88,52 72,52', p.warm),
    path('M78 46 H84 Q82 60 88 70 T92 90 H82 Q85 78 80 68 T78 46 Z', p.accent),
    dots([[80, 19, 1.7], [71, 14, 1.1], [89, 12, 1.3], [77, 7, 0.8], [95, 21, 0.7]], p.accent),
    ellipse(80, 88, 72, 6, p.warm, 0.25),
  ],
  bespin: (p, id) => [
    verticalGrad(`${id}-sky`, [0, p.bg, 1], [60, p.accent, 0.5], [100, p.warm, 0.6]),
    ground(`url(#${id}-sky)`),
    circle(80, 72, 44, p.accent, 0.2),
    circle(80, 72, 34, p.accent, 0.9),
    ellipse(58, 30, 55, 4, p.fg, 0.5),
    ellipse(110, 42, 46, 4, p.warm, 0.45),
    ellipse(40, 52, 40, 3.5, p.fg, 0.4),
    ellipse(120, 60, 38, 3.5, p.warm, 0.4),
  ],
  // Windows come after all the buildings, whose dark fill would otherwise dim them. This scene
  // defines no gradient and so needs no id.
  neonLights: (p) => [
    ellipse(80, 90, 90, 30, p.accent, 0.12),
    ...BUILDINGS.map(([x, height]) => rect(x, 90 - height, 12, height, '#000000', 0.55)),
    ...BUILDINGS.map(([x, height], i) => litWindows(p, x, height, i)),
  ],
  midnightDream: (p, id) => [
    sky(id, p, p.accent, 0.4),
    crescent(34, 26, 11, p.bg, p.fg),
    dots([[10, 10, 0.6], [58, 12, 0.8], [70, 32, 0.5], [84, 8, 0.6], [104, 36, 0.6], [126, 24, 0.8], [140, 9, 0.6], [151, 34, 0.5]], p.fg),
    stroke('M96 20 L112 12', p.fg, 1, 0.7),
    hill('M0 58 Q40 40 80 53 T160 48', p.accent, 0.3),
    hill('M0 68 Q45 56 90 68 T160 64', p.muted, 0.35),
  ],
  // Each T mirrors the bend before it, so the waves swing up and down every 40 units.
  candyAddiction: (p, id) => [
    sky(id, p, p.accent, 0.5),
    dots([[24, 18, 4], [60, 12, 2.5], [100, 20, 3.5], [136, 14, 4], [44, 30, 2.5], [120, 32, 3]], p.warm),
    dots([[24, 18, 1.5], [100, 20, 1.3], [136, 14, 1.5]], p.fg),
    hill('M0 57 Q20 41 40 57 T80 57 T120 57 T160 57', p.warm, 0.6),
    hill('M0 70 Q20 84 40 70 T80 70 T120 70 T160 70', p.accent, 0.7),
    hill('M0 79 Q20 70 40 79 T80 79 T120 79 T160 79', p.success, 0.55),
  ],
  heaven: (p, id) => [
    verticalGrad(`${id}-sky`, [0, p.accent, 0.35], [100, p.bg, 1]),
    ground(`url(#${id}-sky)`),
    times(12, (i) => stroke(sunRay(i), p.accent, 1.5, 0.45)),
    circle(80, 34, 12, p.accent),
    cloud(30, 58, '#ffffff'),
    cloud(112, 50, '#ffffff'),
    cloud(72, 76, '#ffffff'),
  ],
  // The vignette comes last because it has to darken the scan lines and the text as well. The bars
  // of text cycle through the opacities 0.50, 0.42 and 0.34.
  retroTerminal: (p, id) => [
    times(22, (i) => rect(0, 4 * i, 160, 2, p.accent, 0.06)),
    ...CODE_LINES.map(([x, y, width], i) =>
      `<rect x="${x}" y="${y}" width="${width}" height="3" rx="1" fill="${p.accent}" opacity="${(0.5 - (i % 3) * 0.08).toFixed(2)}"/>`),
    rect(14, 82, 8, 5, p.success),
    radialGrad(`${id}-vig`, 50, 75, [60, p.bg, 0], [100, '#000000', 0.6]),
    ground(`url(#${id}-vig)`),
  ],
}

export function sceneSvg(themeId: string): string {
  // An unknown id gets the dark scene and the dark theme's colours instead of failing.
  const id = isThemeId(themeId) ? themeId : 'dark'
  const p = pal(THEMES[id])
  // The skies are translucent: on its own ground a scene looks the same in a light and in a dark window.
  const shapes = ground(p.bg) + SCENES[id](p, id).join('')
  // With slice the picture fills its frame and loses what sticks out, so shapes near the edges may
  // be cut.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 90" preserveAspectRatio="xMidYMid slice">${shapes}</svg>`
}

/**
 * Encoding is necessary: a bare # in a colour or in url(#…) would start the URI's fragment and cut
 * the image off there.
 */
export function sceneDataUri(themeId: string): string {
  return `data:image/svg+xml,${encodeURIComponent(sceneSvg(themeId))}`
}
