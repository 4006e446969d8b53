import { on } from '#core/page/handlers.ts';
import { firstText } from '#book/records/shared/first-text.ts';

/** The account that the open page tells of: by its record, else by its heading. */
export function accountName(): string {
  const open = on._entityDetailState;
  const names = open?.type === 'company' ? ['companyName', 'name', 'title'] : ['company', 'companyName', 'accountName', 'partnerName'];
  const named = firstText(open?.record ?? {}, ...names);
  return named || (open?.mountEl ?? document).querySelector('#edRecordHead .edFlowName')?.textContent.trim() || '';
}
