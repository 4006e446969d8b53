import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';

/** Prints the deal report on screen. Its name becomes that of the printed document. */
export async function _zvOppReportPrint(): Promise<void> {
  const { cleanHtml } = await import('#core/page/clean-html.ts');
  const page = window.open('', '_blank');
  if (!page) return;
  const report = cleanHtml(on._zvOppReportHtml, { drawings: true });
  const title = on._zvOppReportName || 'Deal report';
  // The report's logo is asked of the app.
  page.document.write(
    html`<!doctype html><head><base href="${location.origin}/" /><title>${title}</title></head><body>${report}</body>`.text,
  );
  page.document.close();
  page.focus();
  setTimeout(() => page.print(), 300);
}
