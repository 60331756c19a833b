const RAISED = new Map(
  [
    '0⁰',
    '1¹',
    '2²',
    '3³',
    '4⁴',
    '5⁵',
    '6⁶',
    '7⁷',
    '8⁸',
    '9⁹',
    '+⁺',
    '-⁻',
    '−⁻',
    '–⁻',
    '(⁽',
    ')⁾',
    'nⁿ',
    'xˣ',
    'yʸ',
    'mᵐ',
  ].map(([sign, raised]) => [sign!, raised!]),
)

/** An exponent that only its place over the line tells from other figures: as plain text "3×10⁸" would be 3×108. Other raised words stay. */
export function raiseSigns(text: string): string {
  const raised = [...text].map((sign) => RAISED.get(sign))
  return raised.includes(undefined) ? text : raised.join('')
}
