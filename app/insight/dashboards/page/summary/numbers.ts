/** Whole part by threes; the decimals as they are, cut after two. */
export function _spThousands(number: number): string {
  const [whole = '', decimals = ''] = String(Math.abs(number)).split('.');
  return `${number < 0 ? '-' : ''}${whole.replace(/\B(?=(\d{3})+$)/g, ',')}${decimals && `.${decimals.slice(0, 2)}`}`;
}

const money = /revenue|amount|value|price|pipeline/i;
/** Whether a field holds money, by its name. */
export const isMoney = (field: string): boolean => money.test(field);

export function _spFmtNum(value: unknown, format: string | undefined, field: string | undefined): string {
  const number = Math.round((Number(value) || 0) * 100) / 100;
  const isPrice = format === 'currency' || ((!format || format === 'auto') && isMoney(field ?? ''));
  return `${isPrice ? '$' : ''}${_spThousands(number)}`;
}

/** How long ago something was, in the largest whole unit. */
export function _spAgo(iso: string): string {
  const minutes = Math.floor((Date.now() - Date.parse(iso)) / 60_000);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  return minutes < 1440 ? `${Math.floor(minutes / 60)}h ago` : `${Math.floor(minutes / 1440)}d ago`;
}
