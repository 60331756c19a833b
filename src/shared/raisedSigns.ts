const SIGNS = '0123456789+-−–()nxym'
const RAISED = '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁻⁽⁾ⁿˣʸᵐ'

/** An exponent that only its place over the line tells from other figures: as plain text "3×10⁸" would be 3×108. Other raised words stay. */
export const raiseSigns = (text: string): string =>
  [...text].every((sign) => SIGNS.includes(sign)) ? text.replace(/./g, (sign) => RAISED[SIGNS.indexOf(sign)]!) : text
