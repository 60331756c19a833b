/** Which stars, underscores and tildes mark words, and which are signs of the text. */

/**
 * "“去你**的！”他骂道，“滚你**的！”", "“回来~~”她喊道。“等等我~~”" and "（尾号**56）（尾号**78）": what begins in one speech or remark doesn't end in
 * the next. "[0, 1)∪(1, 3]" is whole.
 */
const IS_BETWEEN_SPEECHES = /^[^“”「」『』]*[”」』].*[“「『][^“”「」『』]*$|^[^()（）[]*[)）].*[(（][^()（）]*$/s
/** "_ 代表一个字符，LIKE '_明%'，LIKE '张_'": what begins outside of a text, or in another one, doesn't end in it. */
const endsInText = (words: string, after: string): boolean => /^["']/.test(after) && words.includes(after[0]!)

/**
 * Nobody marks words from a comma on, or up to an opening bracket, and ["**\/dist/**", "**\/*.ts"] are folders. In "l***@qq.com" stars
 * hide a name. The wide blanks of Chinese may belong to the words.
 */
const BEGINS_NOTHING = /^(?:["'],|@[\w-]+\.\w|[ \t\n\xa0)\]},;）】」』》、，。；：！？])/
export const ENDS_NOTHING = /[ \t\n\xa0([{（【「『《]$/
/** In a text that was proof-read, a comma can be all that was changed: "落实~~,~~**，**加强". */
const isOwnSign = (before: string, words: string): boolean => /^\p{P}{1,2}$/u.test(words) && !/[\s/]$/.test(before)

/** "**\/dist/**", and between the stars of "**\/*.js、**\/*.ts" */
const isFolder = (words: string, after: string): boolean =>
  words.startsWith('/') && (words.endsWith('/') || after.startsWith('/'))
/** "a**b", "(a)**(b)", "(1+r)**2", "src/**\/*.ts" */
const IS_JOINED = /^(?:[\p{Script=Latin}\p{Script=Greek}\d]{2}|\)[(\d]|\/\/)$/u
const areJoined = (one: string, other: string): boolean => IS_JOINED.test(one.slice(-1) + other.slice(0, 1))
/** "MOQ**1,000**pcs" and "USD~~3.20~~3.12" are written without blanks. */
const isAmount = (before: string, words: string): boolean => /\D$/.test(before) && /^\d[\d.,]+%?$/.test(words)
/** "步骤S**2**中" */
const isNumber = (before: string, words: string, after: string): boolean =>
  /\D$/.test(before) && /^\d$/.test(words) && /^[\p{Script=Han}，。；、]/u.test(after)
/** "合计(含税)**1,280元**" */
const ENDS_REMARK = /\([^()]*\p{Script=Han}[^()]*\)$/u
const isWithinWord = (before: string, words: string, after: string): boolean =>
  areJoined(before, words) && !ENDS_REMARK.test(before) && !isAmount(before, words) && !isNumber(before, words, after)
/** "in**spect**ion", "friend**s**", "g**i**bst" and "ein~~e~~**en** Bruder", but not "x**n**2" */
const isSyllable = (before: string, words: string, after: string): boolean =>
  /^\p{Script=Latin}+$/u.test(words) &&
  (/\p{Script=Latin}{3}$/u.test(before + words) ||
    (/\p{Script=Latin}{2}$/u.test(before + words) && /^\p{Script=Latin}{2}/u.test(after)))
/** "c**a**t", "l**i**k**e**" and "n**ǐ**": letters with a vowel are spoken, unlike those of "a**b**c". */
const isSound = (before: string, words: string, after: string): boolean =>
  /\p{Script=Latin}$/u.test(before) &&
  /^(?=.*[aeiouy\u0080-\uffff])\p{Script=Latin}{1,3}$/u.test(words) &&
  !/^[\d(]/.test(after)
/** "10~~a~~**b**", "S~~1~~**2**" and "1~~0~~ mm": short signs are corrected one by one. */
const isReplaced = (before: string, words: string, after: string): boolean =>
  (/^[\w.,]{1,12}$/.test(words) && /^\*\*[^\s*]/.test(after)) ||
  (/^[A-Za-z\d]{1,3}$/.test(words) && /\d/.test(before.slice(-1) + words))
/** "stud~~y~~ + ies", "kni~~fe~~ → knives" and "mak~~e~~，加 ing": an ending goes. "ok~~bye~~" and "haha~~a~~" only sing. */
const isEnding = (before: string, words: string, after: string): boolean =>
  /\p{Script=Latin}{2}$/u.test(before) &&
  !before.endsWith(words) &&
  /^(?:[a-z]\0(?![\w/\\]|\.\w)|[a-z]{2,3}\0 ?(?:[+＋→⇒]|[-=]>))/.test(`${words}\0${after}`)
/** "f(**kwargs, x**2)", but "**18.5**kg" and "**F**ree **O**n **B**oard" */
const IS_POWER = /^(?:\(|\d\d?(?![.,]?\d)|[a-z](?![a-z]))/i
const HOLDS_MORE = /[，。；、;]|,\s|^[^(]*\)/
const endsInPower = (words: string, after: string): boolean =>
  areJoined(words, after) && IS_POWER.test(after) && HOLDS_MORE.test(words)
/**
 * "f(*args, **kwargs)，**注意**": what begins among the parameters doesn't end behind them. "**kwargs是字典，**kwargs" and "int **p，**p"
 * name one twice.
 */
const isParameter = (before: string, words: string, after: string): boolean =>
  (/\([^()]*$/.test(before) && /^\w+\)./s.test(words)) || /^([a-z_]\w*)\b.*[，、；]\0\1\b/s.test(`${words}\0${after}`)

/**
 * What pupils are to find is a factor, too: "____*2=6，3*□=9". A small number belongs to what stands before it, and "Δ" to
 * what follows: "*v*²", "*T*Δ*S*".
 */
const ENDS_WORD = /(?:[\p{L}\p{N}%‰\\)\]}）】」』》”’□○△☆]|__)(?<!Δ)$/u
const BEGINS_WORD = /^(?:(?![²³¹\u2070-\u209fΔ])[\p{L}\p{N}\p{Sc}%‰\\({（【「『《“‘□○△☆]|\.\w|__)/u
/** "She __1__ to school": the number of a gap. */
const NUMBERS_GAP = /^(?:\d\d?|[①-⑳]|[(（]\d\d?[)）])(?:__|$)/
/** "(*^_^*)" and "*.log" have none. "*-ed*", "*...ing*" and "*¡Hola!*" do. */
const BEGINS_WITH_WORD =
  /^(?:["'“‘’「『《【（([`*_~¿¡]*|\.{3}|-(?=[a-z]{1,5}$))[\p{L}\p{N}\p{Sc}±≤≥\p{Extended_Pictographic}]/u

const TELLS_TO_SEARCH = /[查找搜筛输含带]|文件|\b(?:find|search|type|enter|files?)\b/i
/**
 * "*北京*", "*路" and "*-old*" are looked for with their stars. “*Emma*” is a title and “*真的吗？*” is said, unless it is to be searched
 * for.
 */
function isSearched(before: string, words: string, after: string): boolean {
  if (words.startsWith('-')) return TELLS_TO_SEARCH.test(before + after)
  // "com.a.*和com.b.*"
  if (/\w\.$/.test(before) && /\w\.$/.test(words)) return true
  const quote = /["'“]$/.exec(before)?.[0].replace('“', '”')
  if (quote === '”' && (LATIN_WORDS.test(words) || /.{8}|[，。！？]/.test(words)) && !TELLS_TO_SEARCH.test(before))
    return false
  return quote !== undefined && (after.startsWith(quote) || words.includes(quote))
}
/** "int *p; /*g*\/" and "int *p = (int*)q", but neither "*his*\/*her*" nor "*P*2₁/*c*". */
const isCode = (before: string, words: string, after: string): boolean =>
  (/(?<!\*)\/$/.test(before) && (words.length > 1 || after.startsWith('/'))) ||
  (after.startsWith('/') && words.includes('/*')) ||
  /[(（][^(（)）]*$/.test(words)

/**
 * "β=0.34**与时间管理β=0.21**均显著", ".34**(p=.004)和.21**(p=.008)", "0.45**（p<0.01），**结论**": stars behind figures tell how sure
 * they are.
 */
const areFound = (before: string, words: string): boolean =>
  /\.\d+$/.test(before) && /\.\d+$|^(?:[，。；、,;]|[(（][^)）]*[)）].)/.test(words)

/** What a value is called has its index right behind: "*K*m". Behind "2 " or "a " it is a factor. */
const isSymbol = (before: string, words: string): boolean =>
  /^[A-Za-z]$/.test(words) && !/(?:[\d)\]]|\b[A-Za-z]) +$/.test(before)

/** "The Remains of the Day", "L'Étranger", "SEPT2", but not "price - discount" */
const LATIN_WORDS = /^\p{Script=Latin}(?:[\w\p{Script=Latin}.'’!?&-]|[,:]? (?!-))*$/u
/** "Emma", "E. coli", "take off": a factor is one word, and mostly a short one. */
const IS_NO_FACTOR = /^[A-Z](?:\. ?)?[a-z]{3,}$|\w\w.? \w/
const IS_IN_FORMULA = /[=＝](?:(?!, )[^，。；\n])*$/
/** Titles, names and values are in italics, also amid Chinese: "在*Escherichia coli*中", "其*P*值". Those of a formula are factors. */
const isForeign = (before: string, words: string, after: string): boolean =>
  !/[\w)\]]$/.test(before) &&
  !IS_IN_FORMULA.test(before) &&
  (/^(?:\W|$)/.test(after) || isSymbol(before, words)) &&
  LATIN_WORDS.test(words) &&
  (!ENDS_WORD.test(before) ||
    (IS_NO_FACTOR.test(words) && !after.startsWith('(')) ||
    /^.(?:值|检验)/.test(words + after))

/** "她*非常*生气", "彼は*とても*": these are no factors, as in "单价*数量*折扣" and "体積＝たて*よこ*高さ". */
const IS_STRESSED =
  /^(?:不[要能是会]?|没有?|很|最|更|只|都|才|仅|真的?|非常|完全|绝对|特别|十分|从来|已经|一定|必须|务必|应该|可以|唯一|所有|全部|任何|每个|整个|自己|现在|立刻|立即|马上|\p{Script=Hiragana}+)$/u
/**
 * "为*含税价*，", "，*中火*炒至", "质量*m*=2kg", "F=*ma*得": what is multiplied stands before the first star, and goes on behind the
 * second.
 */
const isPhrase = (before: string, words: string, after: string): boolean =>
  /^(?:[“「《]?[^\P{L}A-Za-z][\p{L}\d]*[”」》]?|[A-Za-z]{1,3})$/u.test(words) &&
  !/[\w)\]] *$/.test(before) &&
  !/^\w/.test(after) &&
  ((IS_STRESSED.test(words) && !IS_IN_FORMULA.test(before)) || !(ENDS_WORD.test(before) && BEGINS_WORD.test(after)))

/**
 * "*2下针，2上针*", "*K2, P2*", "*1短针，1锁针*，重复", "*sc 2, inc*; repeat from *": stitches between stars are knitted again. "*第3针疫苗*" and
 * "*Take 1 tablet*, repeat in 4 hours" are stressed.
 */
const isKnitted = (words: string, after: string): boolean =>
  /\d/.test(words) &&
  (/[上下][针針]|\bk ?\d+, ?p ?\d|\bp ?\d+, ?k ?\d/i.test(words) ||
    (/[针針]/.test(words) && /^[\s，,;；]*重复/.test(after)) ||
    /^[\s,;]*rep(?:eat)?\b[^.\n*]*\*/i.test(after))

/** "9:00", "3月", "周五", "一年级" */
const COUNTED = String.raw`(?:\d|[周期](?=.)|[一二三四五六七八九十])[\p{L}%]{0,2}`
const ENDS_COUNTED = new RegExp(`${COUNTED}$`, 'u')
const GOES_ON_COUNTING = new RegExp(
  String.raw`^(?=.*${COUNTED})[\p{L}\p{N}:.%]{1,6}(?:,?[\s，、；;]+[\p{L}\p{N}:.%]{1,6}){1,3}$`,
  'u',
)
/**
 * "周一~~周五，周六~~周日", "1月~~3月、4月~~6月": in doubt the signs stay, as nobody could tell a span from what was taken out. "由~~甲方、乙方~~双方承担"
 * and "地址~~3号楼 201~~5号楼" begin with none.
 */
const isRange = (before: string, words: string, after: string): boolean =>
  ENDS_COUNTED.test(before) && GOES_ON_COUNTING.test(words) && /^[\p{L}\p{N}]/u.test(after)

/** "好的~~马上来~~", "亲~~您好呀~~": a tone of voice, in place of a point. */
const SINGS = /(?:[亲呀啊哦呢吧啦嘛哈哇哟喔噢嗯吗嘿咯哎嗨咿呜唉呦嘞咚]|(?<![最更良友爱])好|[好是]的|谢谢|收到|光临)$/
/**
 * What was taken out of a sentence has the rest of it behind, or what is right ("~~喊到~~ → 喊道", "~~十分~~ **非常**"), is an old price, or one
 * sign too many ("背错了~~吧~~？"). What is done is a whole line: "- ~~材料准备好~~".
 */
const isSung = (before: string, words: string, after: string): boolean =>
  SINGS.test(before) ||
  (/[\p{L}\p{N}]$/u.test(before) &&
    words.length > 1 &&
    !/^ ?(?:[→⇒]|[-=]>|\*\*)/.test(after) &&
    (SINGS.test(words.slice(-2)) || (/^(?:\s|$|\p{Extended_Pictographic})/u.test(after) && !/\d/.test(words))))

/** "www.mueller.de/_alt_/G1.html", and the gaps of "_pple, b_n_n_" */
const isJoint = (before: string, words: string): boolean => /\w\/$/.test(before) || /\w_\w+$/.test(words)

/** "王**", but neither "主张**" nor "¥60/张**" */
const SURNAME =
  '(?<!主(?=张)|(?:\\d|元)/(?=张))[王李张刘陈杨赵吴徐孙朱胡郭罗郑梁宋唐韩冯邓曹彭肖董潘袁蔡蒋杜魏苏吕丁卢姚沈崔谭汪廖钱]$'
/** Where two are needed, more of them tell: "黄**的件被周**拿走了", but not "三张**", "行李**". */
const ENDS_SURNAME = new RegExp(`(?<![\\d一两几三四五六七八九十每这那行])${SURNAME.replace('[', '[黄周林何高马谢许')}`)
/** "报警人王**称，其邻居李**多次敲门": two stars hide a given name. "一张**", "行李**" and "小王**" hide none. */
const HIDES_NAME = new RegExp(
  String.raw`(?:^|[^\p{Script=Han}\d\s]|(?<!\d)\s|[和与及跟同被将把向对由给人主事长员民友属户子居告者师生学理])${SURNAME}`,
  'u',
)
/** "**公司与**公司", "**市**区**路**号", "*先生和*女士": behind the stars stands what kind of name they hide. */
const PLACE = '[省市区县镇乡村路街巷弄号栋楼室]'
const OWNER = '(?:先生|女士|小姐|公司|集团|银行|医院|学校|大学)'
const BEGINS_WITH_KIND = new RegExp(String.raw`^(?:${PLACE}(?:$|\*)|${OWNER}.)`, 's')
const KIND = new RegExp(`^(?:${PLACE}|${OWNER})`)
/** "姓名*和邮箱*" are to be filled in, and "45 €* (*ohne Kurtaxe). Kinder: 20 €*" has a note. */
const refersToNote = (before: string, words: string): boolean =>
  (ENDS_WORD.test(before) && /^[和与或及]\p{L}{2}/u.test(words)) ||
  (/[(（][^()（）]*$/.test(before) && /^[^()（）]*[)）]/.test(words))
/** "**陈**", "**Lily_陈**" and "**Amy 陈**" are whole names. */
const IS_NAME = /^(?:[A-Za-z.]+[ _-])?.$/
const hidesNames = (before: string, words: string, after: string): boolean =>
  HIDES_NAME.test(before) ||
  (!IS_NAME.test(words) && (HIDES_NAME.test(words) || (ENDS_SURNAME.test(before) && ENDS_SURNAME.test(words)))) ||
  (BEGINS_WITH_KIND.test(words) && (KIND.test(after) || ENDS_SURNAME.test(before)))
/** "住上海市**区**路。\n被告：**公司": what begins amid a line doesn't end behind its last sentence. */
const isBetweenLines = (before: string, words: string): boolean => /[。！？]\n/.test(words) && /[^\n]$/.test(before)

/** "*Urban Ties*, *41*(3), 512–531": a volume and its issue, but no "2*3*(4)". */
const isVolume = (before: string, words: string, after: string): boolean =>
  !/[\p{L}\d]\s*$/u.test(before) && /(?:^|\D)\d{1,4}$/.test(words) && /^\(\d[\d–-]*\)/.test(after)

/**
 * Marks enclose words like brackets. Two stars may stand beside a word, as Chinese has no blanks, and before a unit, but what
 * begins within a word is a power. One star between words multiplies them, and an underscore joins them.
 */
export function isMarked(mark: string, before: string, words: string, after: string): boolean {
  const isHalf = BEGINS_NOTHING.test(words) || ENDS_NOTHING.test(words.slice(-1))
  if (!words || (isHalf && !isOwnSign(before, words)) || IS_BETWEEN_SPEECHES.test(words)) return false
  if (endsInText(words, after) || isBetweenLines(before, words)) return false
  const isPart = isSyllable(before, words, after)
  // The rest of the word follows, or what is right: "Hi~~Lily~~，在吗" only sings.
  const isCorrected = (isPart && /^(?:\*\*)?\p{Script=Latin}/u.test(after)) || isReplaced(before, words, after)
  if (mark === '~~')
    return (
      isEnding(before, words, after) ||
      ((isCorrected || !isWithinWord(before, words, after)) &&
        !isSung(before, words, after) &&
        !isRange(before, words, after))
    )
  if (mark.startsWith('**'))
    return (
      isPart ||
      isSound(before, words, after) ||
      ![
        isWithinWord(before, words, after),
        endsInPower(words, after),
        isParameter(before, words, after),
        isFolder(words, after),
        areFound(before, words),
        hidesNames(before, words, after),
      ].some(Boolean)
    )
  if (
    mark === '*' &&
    [
      hidesNames(before, words, after),
      isCode(before, words, after),
      isSearched(before, words, after),
      refersToNote(before, words),
      isKnitted(words, after),
    ].some(Boolean)
  )
    return false
  if (isVolume(before, words, after)) return true
  if (mark === '*' && (isForeign(before, words, after) || isPhrase(before, words, after))) return true
  if ((mark === '__' && NUMBERS_GAP.test(words)) || (mark === '_' && isJoint(before, words))) return false
  return BEGINS_WITH_WORD.test(words) && !ENDS_WORD.test(before) && !BEGINS_WORD.test(after)
}
