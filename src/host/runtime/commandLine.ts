/**
 * Splits typed text into arguments: quotes and backslashes, and nothing else of a shell.
 * Pieces that touch join into one argument; an empty quoted pair is an empty argument.
 */
export function tokenizeShellCommandLine(input: string): string[] {
  const text = input.trim()
  const tokens: string[] = []
  let token: string | undefined
  let quote = ''
  for (let at = 0; at < text.length; at++) {
    const char = text[at]!
    if (char === '\\' && quote !== "'" && at + 1 < text.length) token = (token ?? '') + text[++at]!
    else if (quote !== '') {
      if (char === quote) quote = ''
      else token += char
    } else if (char === '"' || char === "'") {
      quote = char
      token ??= ''
    } else if (/\s/.test(char)) {
      if (token !== undefined) tokens.push(token)
      token = undefined
    } else token = (token ?? '') + char
  }
  if (quote !== '') throw new Error('命令中存在未闭合的引号')
  if (token !== undefined) tokens.push(token)
  return tokens
}

export function quoteWindowsCmdArg(value: string): string {
  if (value === '') return '""'
  return /[\s"&|<>^()]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value
}

export const buildWindowsCmdInvocation = (command: string, args: string[] = []) =>
  [command, ...args].map(quoteWindowsCmdArg).join(' ')
