import { expect, it } from 'vitest'
import { explainTechnicalText } from './failureText.ts'

it.each([
  ['HTTP 500: upstream exploded', '服务暂时不可用，请稍后重试'],
  ['HTTP 500: 今日额度已用完', '服务暂时不可用，请稍后重试：今日额度已用完'],
  ['HTTP 502: ', '服务暂时不可用，请稍后重试'],
  ['安装失败：connect ECONNREFUSED 10.0.0.8:443。请稍后再试', '安装失败：网络连接失败，请检查网络后重试。请稍后再试'],
  ['connect ECONNREFUSED 127.0.0.1:18789', '后台服务没有响应，请稍后重试'],
  ['gateway request timeout: tasks.cancel', '后台服务没有响应，请稍后重试'],
  ['Gateway RPC 请求超时：cron.list', '后台服务没有响应，请稍后重试'],
  ['执行失败：the run was stopped', '执行失败：中途被停止了，请查看已经完成的部分后重新执行'],
  ['下载失败，HTTP 404', '下载失败，内容不存在或已被删除'],
  ['net::ERR_CONNECTION_TIMED_OUT', '请求超时，请检查网络后重试'],
  ['下载失败：certificate is not yet valid', '下载失败：无法建立安全连接，请检查电脑的日期和时间'],
  [
    'self-signed certificate in certificate chain',
    '网络替换了安全证书，无法建立安全连接。酒店、车站的网络请先在浏览器里登录，办公室的网络请联系管理员',
  ],
  [
    'Failed to establish tunnel to api.example:443 via http://10.0.0.1:3128/: HTTP/1.1 407 Proxy Authentication Required',
    '网络代理拒绝了连接，请联系网络管理员',
  ],
  ['TypeError: fetch failed', '网络连接失败，请检查网络后重试'],
  ['the connection to the model broke off', '网络连接中断，请检查网络后重试'],
  ['terminated', '网络连接中断，请检查网络后重试'],
  ["EACCES: permission denied, open '/home/x/季度 报告.md'", '没有读写文件的权限'],
  ['Gateway 控制连接已断开（1012: service restart）', '后台服务的连接断开了，请稍后重试'],
  ['发送失败：服务通道已断开（1006）: 未提供原因', '发送失败：后台服务的连接断开了，请稍后重试'],
  ['服务通道已断开（1012）: service restart', '后台服务的连接断开了，请稍后重试'],
  [
    "400 This model's maximum context length is 131072 tokens. However, you requested 900000 tokens",
    '内容太长，模型一次读不完，请缩短后重发或开始新会话',
  ],
  ['HTTP 401: Incorrect API key provided', '模型没有接受密钥，请检查模型设置或重新登录'],
  [
    '安装失败：DiriDuzu runtime 未就绪：未找到 2.1.0 的内置/托管 runtime',
    '安装失败：后台服务还没有装好，请重新启动客户端',
  ],
  ['Gateway 控制连接失败', '后台服务控制连接失败'],
  ['端口 18789 正被 node（进程 7）占用', '端口 18789 正被 node（进程 7）占用'],
  ['模型 demo-standard 不可用', '模型 demo-standard 不可用'],
])('%s', (text, told) => expect(explainTechnicalText(text)).toBe(told))
