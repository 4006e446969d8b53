/** The cards of record pages that are of use only where homes are sold; each adds its name beside its registration. */
export const packCards: Set<string> = new Set();
