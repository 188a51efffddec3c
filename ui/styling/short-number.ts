/** A number for a legend or a statistic: at most two decimals, but a small one keeps two digits rather than read 0. */
export const shortNumber = (value: number) =>
  String(Number(Math.abs(value) < 0.01 ? value.toPrecision(2) : value.toFixed(2)))
