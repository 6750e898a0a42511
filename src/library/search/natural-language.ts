/** Questions, times, comparisons, ratings and requests, as they are put in Chinese. */
const chineseQuestionPattern =
  /[?？吗呢]$|上个?月|上周|最近|之前|去年|今年|昨天|今天|大于|小于|超过|不到|以上|以下|评分|星级|帮我|看看|找一?下|找找|推荐/;
const englishQuestionPattern =
  /\?$|\b(?:(?:last|this)\s+(?:week|month|year)|recently|yesterday|today|before|(?:more|less)\s+than|over|under|above|below|rating|rated|find|show\s+me|recommend|search\s+for)\b/i;

const WORD_BREAKS = /[\s,，、]+/;
const MIN_LENGTH = 8;
const MIN_WORDS = 3;

/** Whether a search text reads like a question or a request rather than like a few words to look for. */
export function isNaturalLanguageQuery(text: string): boolean {
  const question = text.trim();
  if (chineseQuestionPattern.test(question) || englishQuestionPattern.test(question)) return true;
  return question.length >= MIN_LENGTH && question.split(WORD_BREAKS).filter(Boolean).length >= MIN_WORDS;
}
