import { typed } from '#core/page/form-lines.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { keep, kept } from '#core/page/kept.ts';
import { checkbox, field, textArea } from '#core/page/kit.ts';
import { firstText } from '#book/records/shared/first-text.ts';

const fields = [
  ['companyName', 'newCoName', 'Company'],
  ['companyUrl', 'newCoUrl', 'Website'],
  ['companyIndustry', 'newCoIndustry', 'Industry'],
  ['companyRevenue', 'newCoRevenue', 'Revenue'],
  ['companyEmployees', 'newCoEmployees', 'Employees'],
  ['companyAddress', 'newCoAddress', 'Address'],
  ['companyCity', 'newCoCity', 'City'],
  ['companyState', 'newCoState', 'State'],
  ['companyZip', 'newCoZip', 'ZIP code'],
] as const;

function form(): Html {
  const fill = checkbox({
    label: 'Fill in the rest from its website',
    checked: kept('zvNewCoEnrich') !== '0',
    change: call('_newCoEnrichKeep', checked),
    more: { id: 'newCoEnrich' },
  });
  return html`${fields.map(([, id, label]) => field({ label, over: true, more: { id } }))}
    ${textArea({ label: 'Notes', over: true, full: true, more: { id: 'newCoNotes', rows: 2 } })}<div id="newCoEnrichWrap" class="wide">${fill}</div>`;
}

export function _newCoEnrichKeep(isTicked: boolean): void {
  keep('zvNewCoEnrich', isTicked ? '1' : '0');
}

/** `made` is told of the new company. */
export function openNewCompanyModal(made?: (id: string, website: string) => unknown): void {
  on._newEntityOpen({
    kind: 'company',
    subtitle: 'Add a single new company to the database',
    fields: form(),
    async save() {
      if (!typed('newCoName')) return 'The company needs a name.';
      const isToFill = document.querySelector<HTMLInputElement>('#newCoEnrich')?.checked;
      const answer = await on._newEntitySave('company', Object.fromEntries(fields), {}, 'newCoNotes');
      if (!answer.ok) return answer;
      const { id, record } = answer;
      const website = firstText(record, 'companyUrl');
      if (isToFill) void on._coFillNew(id, firstText(record, 'companyName'), website);
      made?.(id, website);
      return () => on._openEntityPage('company', id, record);
    },
  });
}
