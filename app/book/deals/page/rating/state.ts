/** The deal whose rating shows. */
export let _oppDealDataId = '';

export function rateDeal(oppId: string): void {
  _oppDealDataId = oppId;
}
