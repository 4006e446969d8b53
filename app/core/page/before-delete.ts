/** Features that have a question before records are deleted, such as whether an event's guests should know. */
type BeforeDelete = (type: string, ids: readonly string[]) => Promise<void>;

const askers: BeforeDelete[] = [];

export function askBeforeDelete(asker: BeforeDelete): void {
  askers.push(asker);
}

/** To be awaited once the user said yes to a deletion; whatever they answer here, it goes on. */
export async function beforeDelete(type: string, ids: readonly string[]): Promise<void> {
  for (const asker of askers) await asker(type, ids);
}
