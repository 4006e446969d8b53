const loose = (key: string): string => key.toLowerCase().replace(/[^a-z0-9]/g, '');

/** A question of a form, as it stands before its answer. */
export const asked = (question: string): string => (/[?!.:]$/.test(question.trim()) ? question : `${question}:`);

/** The first answer given under any of a question's names, however they are spelled; empty when there is none. */
export function _sdPick(answers: { readonly [question: string]: unknown }, names: readonly string[]): unknown {
  const given = Object.entries(answers).filter(([, value]) => String(value ?? '').trim());
  return names.flatMap((name) => given.filter(([key]) => loose(key) === loose(name)))[0]?.[1] ?? '';
}
