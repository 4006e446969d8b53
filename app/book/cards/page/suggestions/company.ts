import { companyCore } from '#book/companies/shared/company-core.ts';
import { siteText, type SiteText } from '#book/companies/shared/site-text.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { tellWhile } from '#core/page/toast.ts';

/** Sets a company's website from a domain. */
export async function _zvSetCompanyUrl(companyId: string, domain: string): Promise<void> {
  const companyUrl = `https://${domain.replace(/^https?:\/\//i, '')}`;
  const answer = await ask(companyCore, { id: companyId, fields: { companyUrl } });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not set website', msg: answer.error || 'save failed' });
  on.showToast({ kind: 'success', title: 'Website set', msg: `${companyUrl} — Deep enrich is now available.` });
  const record = on._entityDetailState?.record;
  if (record?.id === companyId) record['companyUrl'] = companyUrl;
  await on._entityDetailRefresh();
}

/** What was found of a company, in one text that says where each part is from. */
export function evidenceOf({ url, siteText: home, careersText, mxProvider, mxHosts = [] }: Omit<SiteText, 'ok'>): string {
  const parts = [
    home && `=== HOMEPAGE (${url}) ===\n${home}`,
    careersText && `=== CAREERS PAGE (job postings — tech named here is tech they RUN) ===\n${careersText}`,
    mxProvider &&
      `=== MAIL (from DNS MX records — authoritative) ===\nEmail provider: ${mxProvider}${mxHosts.length ? `\nMX hosts: ${mxHosts.join(', ')}` : ''}`,
  ];
  return parts.filter(Boolean).join('\n\n');
}

/** Reads a company's pages and mail records, and has the user choose what of it to keep. */
export async function _zvDeepEnrich(companyId: string): Promise<void> {
  const found = await tellWhile(
    { kind: 'info', title: 'Reading the website…', msg: 'Homepage, careers page and mail records.' },
    ask(siteText, { companyId }),
  );
  if (!found.ok) return void on.showToast({ kind: 'warning', title: 'Could not gather evidence', msg: found.error || 'site unreachable' });
  await on._zvEnrichScan(evidenceOf(found), companyId, 'website + careers + MX');
}
