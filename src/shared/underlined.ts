/** "解释加点的词", "翻译画线的句子", but "策划线下活动" and "动画线上课程" ask for none. */
export const ASKS_FOR_LINES = /(?<![计规策筹谋企区动漫绘国图油版插])[画划](?:横|波浪|双横)?线/
