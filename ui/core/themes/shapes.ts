// The vocabulary of the scenes: each function gives SVG text for a canvas of 160 by 90 units.

export const circle = (x: number, y: number, r: number, fill: string, opacity = 1) =>
  `<circle cx="${x}" cy="${y}" r="${r}" fill="${fill}" opacity="${opacity}"/>`

/**
 * The radii are half the full extent: rx 16 draws an ellipse 32 units wide, centred on x and y.
 */
export const ellipse = (x: number, y: number, rx: number, ry: number, fill: string, opacity = 1) =>
  `<ellipse cx="${x}" cy="${y}" rx="${rx}" ry="${ry}" fill="${fill}" opacity="${opacity}"/>`

/**
 * Here x and y name the top left corner, while in the round shapes they name the centre.
 */
export const rect = (x: number, y: number, width: number, height: number, fill: string, opacity = 1) =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="${fill}" opacity="${opacity}"/>`

export const polygon = (points: string, fill: string, opacity = 1) =>
  `<polygon points="${points}" fill="${fill}" opacity="${opacity}"/>`

export const path = (d: string, fill: string, opacity = 1) => `<path d="${d}" fill="${fill}" opacity="${opacity}"/>`

/**
 * The round caps reach half of `width` past both ends of an open line.
 */
export const stroke = (d: string, color: string, width: number, opacity: number) =>
  `<path d="${d}" stroke="${color}" stroke-width="${width}" stroke-linecap="round" opacity="${opacity}"/>`

/**
 * Covers the whole canvas, so it has to come first in a scene: SVG paints later elements over
 * earlier ones.
 */
export const ground = (fill: string) => rect(0, 0, 160, 90, fill)

/** Everything below a crest that runs from the left edge to the right one. */
export const hill = (crest: string, fill: string, opacity: number) => path(`${crest} V90 H0 Z`, fill, opacity)

/**
 * Joined without a separator, as the default comma would end up as text in the SVG. An empty list
 * gives an empty string.
 */
export const dots = (points: readonly (readonly [x: number, y: number, r: number])[], fill: string, opacity = 1) =>
  points.map(([x, y, r]) => circle(x, y, r, fill, opacity)).join('')

/**
 * The opacity sits on the group and not on the ellipses, or their overlaps would show as denser
 * patches. The cloud isn't symmetric: it spans x - 20 to x + 22 and y - 7 to y + 8.
 */
export const cloud = (x: number, y: number, fill: string, opacity = 0.85) =>
  `<g opacity="${opacity}">${ellipse(x, y, 16, 7, fill)}${ellipse(x - 10, y + 2, 10, 6, fill)}${ellipse(x + 11, y + 2, 11, 6, fill)}</g>`

/**
 * A full disc, partly covered by a second one of the same radius in the background colour. With r
 * = 10 the cover moves 4 left and 3 up, which leaves the lower right edge lit. `background` must
 * match what lies behind the moon, or the cover shows as a disc.
 */
export const crescent = (x: number, y: number, r: number, background: string, fill: string) =>
  circle(x, y, r, fill, 0.92) + circle(x - 0.4 * r, y - 0.3 * r, r, background)

/**
 * List the stops by rising percentage: SVG moves a stop that falls below its predecessor up to the
 * predecessor's offset.
 */
type Stop = readonly [percent: number, color: string, opacity: number]

const stops = (list: readonly Stop[]) =>
  list.map(([at, color, opacity]) => `<stop offset="${at}%" stop-color="${color}" stop-opacity="${opacity}"/>`).join('')

/**
 * The direction is relative to the box of the shape that is filled, not to the canvas. A shape
 * uses it as `url(#id)`, so the id must be unique in the page that holds the SVG.
 */
export const verticalGrad = (id: string, ...list: Stop[]) =>
  `<defs><linearGradient id="${id}" x1="0" y1="0" x2="0" y2="1">${stops(list)}</linearGradient></defs>`

/**
 * `centreY` and `radius` are percentages of the filled shape's box: a `centreY` of 100 puts the
 * centre on its bottom edge. Horizontally the centre stays in the middle.
 */
export const radialGrad = (id: string, centreY: number, radius: number, ...list: Stop[]) =>
  `<defs><radialGradient id="${id}" cx="50%" cy="${centreY}%" r="${radius}%">${stops(list)}</radialGradient></defs>`

/**
 * The top is opaque; a `bottomOpacity` below 1 lets what was painted earlier shine through towards
 * the bottom.
 */
export const skyGrad = (id: string, top: string, bottom: string, bottomOpacity = 1) =>
  verticalGrad(id, [0, top, 1], [100, bottom, bottomOpacity])
