/** The colours of a question's answers, the best one's first; further ones begin anew. Each place means the same everywhere. */
export const _LFB_SEG: readonly string[] = ['#10b981', '#f59e0b', '#ef4444', '#3b82f6', '#8b5cf6', '#84cc16', '#f97316', '#64748b'];
export const answerColour = (place: number): string => _LFB_SEG[Math.max(0, place) % _LFB_SEG.length]!;
