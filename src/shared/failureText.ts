/** Causes in the words of programs, up to the next Chinese word or mark, and what they mean to a person. */
const REST = String.raw`[^\p{Script=Han}，。；：（）、\n]*`
/** What such words begin with. A long log is no failure's beginning. */
const BEFORE = String.raw`(?<![^\p{Script=Han}，。；：（）、\n])[^\p{Script=Han}，。；：（）、\n]{0,200}?`
/** The files that a system's failure names, in whatever language. */
const PATHS = String.raw`(?:[^'，。；\n]*'[^'\n]*')*`
const CAUSES: ReadonlyArray<[technical: string, cause: string]> = [
  [String.raw`\bGateway 控制连接已断开（[^）\n]*）`, '后台服务的连接断开了，请稍后重试'],
  [String.raw`服务通道已断开（\d+）(?:: 未提供原因)?`, '后台服务的连接断开了，请稍后重试'],
  [String.raw`\bgateway not connected\b`, '服务通道尚未连接'],
  [String.raw`\bgateway client stopped\b`, '服务通道已停止'],
  // People know it by another name.
  [String.raw`\bGateway (?=\p{Script=Han})`, '后台服务'],
  [String.raw`\b(?:gateway request timeout\b|Gateway RPC 请求超时：)`, '后台服务没有响应，请稍后重试'],
  [String.raw`\bthe gateway ended during the run\b`, '后台服务在执行途中停止了，请查看已经完成的部分后重新执行'],
  // By a sign-out, too.
  [String.raw`\bthe run was stopped\b`, '中途被停止了，请查看已经完成的部分后重新执行'],
  [String.raw`\b\w+ runtime 未就绪[^。\n]*`, '后台服务还没有装好，请重新启动客户端'],
  // Of models: each maker has words of its own, and most begin with a number.
  [
    String.raw`${BEFORE}\b(?:context_length_exceeded|context (?:length|window|overflow)|prompt (?:is )?too long|input is too long|too many tokens)\b`,
    '内容太长，模型一次读不完，请缩短后重发或开始新会话',
  ],
  [String.raw`${BEFORE}\b(?:incorrect|invalid) api key\b`, '模型没有接受密钥，请检查模型设置或重新登录'],
  [String.raw`\b(?:connect )?ECONNREFUSED (?:127\.0\.0\.1|::1|localhost)`, '后台服务没有响应，请稍后重试'],
  [
    String.raw`\b(?:(?:connect|read|write|getaddrinfo) )?(?:ECONNREFUSED|ECONNRESET|ECONNABORTED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|ENETDOWN|EPIPE)\b`,
    '网络连接失败，请检查网络后重试',
  ],
  [String.raw`\b(?:(?:connect|read|write) )?(?:ETIMEDOUT|ESOCKETTIMEDOUT)\b`, '请求超时，请检查网络后重试'],
  [
    String.raw`\b(?:TypeError: )?(?:fetch failed|failed to fetch|socket hang up|network error)\b`,
    '网络连接失败，请检查网络后重试',
  ],
  // Of a reply whose line broke off
  [
    String.raw`^(?:TypeError: )?terminated$|\b(?:other side closed|premature close|connection error|(?:the )?connection to the model broke off)\b`,
    '网络连接中断，请检查网络后重试',
  ],
  // Of encrypted connections: either the clock is wrong, or an office looks into them with a certificate of its own.
  [
    String.raw`\b(?:certificate (?:is not yet valid|has expired)|CERT_(?:NOT_YET_VALID|HAS_EXPIRED))\b`,
    '无法建立安全连接，请检查电脑的日期和时间',
  ],
  [
    String.raw`\b(?:self[- ]signed certificate|unable to (?:verify the first certificate|get (?:local )?issuer certificate)|(?:SELF_SIGNED|UNABLE_TO)_\w*(?:CERT|SIGNATURE)\w*)`,
    '网络替换了安全证书，无法建立安全连接。酒店、车站的网络请先在浏览器里登录，办公室的网络请联系管理员',
  ],
  [String.raw`\bFailed to establish tunnel\b`, '网络代理拒绝了连接，请联系网络管理员'],
  // Of pages that a browser could not open
  [String.raw`\b(?:net::)?ERR_(?:NAME_NOT_RESOLVED|ADDRESS_INVALID)\b`, '找不到这个网站，请检查链接'],
  [String.raw`\b(?:net::)?ERR_(?:CERT|SSL)_\w+`, '网站的安全证书有问题'],
  [String.raw`\b(?:net::)?ERR_(?:CONNECTION_)?TIMED_OUT\b`, '请求超时，请检查网络后重试'],
  [String.raw`\b(?:net::)?ERR_(?:CONNECTION|INTERNET|NETWORK|PROXY|ADDRESS)_\w+`, '网络连接失败，请检查网络后重试'],
  [String.raw`\b(?:ENOSPC|EDQUOT)\b${PATHS}`, '磁盘空间不足，请清理后重试'],
  [String.raw`\b(?:EACCES|EPERM|EROFS)\b${PATHS}`, '没有读写文件的权限'],
  [String.raw`\b(?:EBUSY|ETXTBSY)\b${PATHS}`, '文件正被其他程序使用，请稍后重试'],
  [String.raw`\bENOENT: no such file or directory${PATHS}`, '文件不存在或已被移走'],
  [String.raw`\bHTTP (?:401|403)\b`, '没有访问权限'],
  [String.raw`\bHTTP (?:404|410)\b`, '内容不存在或已被删除'],
  [String.raw`\bHTTP 429\b`, '请求过于频繁，请稍后重试'],
  [String.raw`\bHTTP 4\d\d\b`, '服务没有接受这次请求'],
  [
    String.raw`\b(?:HTTP 5\d\d|5\d\d (?:Internal Server Error|Bad Gateway|Service Unavailable|Gateway Timeout))\b`,
    '服务暂时不可用，请稍后重试',
  ],
]

/** What only a program would say stands behind a sentence for people. */
export const tellInWords = (text: string, sentence: string): string =>
  /\p{Script=Han}/u.test(text) ? text : `${sentence}（${text}）`

/** The text as a person can read it: what a program said inside it becomes its cause. Everything else stays. */
export function explainTechnicalText(text: string): string {
  if (!/[A-Za-z]{4}|（\d+）/.test(text)) return text
  // What follows a colon is the cause in people's words, and stays apart.
  const tell = (cause: string) => (technical: string, start: number, whole: string) =>
    /: *$/.test(technical) && start + technical.length < whole.length ? `${cause}：` : cause
  return CAUSES.reduce(
    (told, [technical, cause]) => told.replace(new RegExp(technical + REST, 'giu'), tell(cause)),
    text,
  )
}
