/** A number for a legend or a statistic: at most two decimals, without trailing zeros. */
export const shortNumber = (value: number) => String(Number.isInteger(value) ? value : Number(value.toFixed(2)))
