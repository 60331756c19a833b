/** Whole sentences would come again and again. */
const MOST_TEXT = 40
/**
 * "15000000" and "1,200.00元" are budgets, "30人" and "300件" are counted; "0078000001", "8471.30.00.00", "2026/12/30", "5楼" and
 * the class "9(4)" name something.
 */
const AMOUNT =
  /^(?:[-+(]|[¥￥$€£]|\s)*(?:0|[1-9]\d{0,8}|[1-9]\d{0,2}(?:,\d{3})+)(?:\.\d+)?\s*(?:%|[万亿]?元|[人件个箱分天]|小时)?\s*\)?$/
/** "[划去：1,200]1,500" is an amount, too. */
const STRUCK_MARKS = /\[划去：|\]|~~/g

/** "李家" beside five rows belongs to each of them. An amount stays where it stands: whoever adds them up would count it five times. */
export const belongsToEachRow = (text: string): boolean =>
  text.length <= MOST_TEXT && !AMOUNT.test(text.replace(STRUCK_MARKS, ''))
