/** Steps of this window's start that threw; the usage report names them. */
export const _zvBootErrors: { step: string; error: string }[] = [];

/** Runs one step of the start, so that its failure doesn't keep the next ones from running. */
export function _bootStep<Result>(label: string, step: () => Result): Result | undefined {
  try {
    return step();
  } catch (error) {
    const message = String(Object(error).message || error).slice(0, 200);
    _zvBootErrors.push({ step: label, error: message });
    console.error(`[boot] ${label} failed: ${message}`, error);
    return undefined;
  }
}
