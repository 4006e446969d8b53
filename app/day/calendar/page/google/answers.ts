interface Said {
  word: string;
  tone: 'ok' | 'late' | 'soon' | 'muted';
}
const answers = new Map<string, Said>([
  ['accepted', { word: 'accepted', tone: 'ok' }],
  ['declined', { word: 'declined', tone: 'late' }],
  ['tentative', { word: 'maybe', tone: 'soon' }],
  ['waiting', { word: 'no answer yet', tone: 'muted' }],
]);

/** What a guest answered, in words. */
export function answerOf(response = 'waiting'): Said {
  return answers.get(response) ?? { word: response, tone: 'muted' };
}
