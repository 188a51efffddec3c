export const cssGradient = (colors: readonly string[]) => `linear-gradient(to right, ${colors.join(', ')})`

/** Colour fields store what is typed, so a record may hold the mere beginning of a colour. */
export const isCompleteColor = (text: string) => /^#[0-9a-f]{6}$/i.test(text)
