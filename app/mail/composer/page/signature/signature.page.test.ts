import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame } from '#core/page/testing.ts';

const _cfgSave = vi.fn(() => Promise.resolve(true));
Object.assign(window, { _cfgSave, _cfgRead: () => Promise.resolve({ signature: 'Elin' }) });
const { openSignature } = await import('./card.ts');
const { _sigCleanPasted, _sigLinkPop, _sigLinkPopAdd, _sigStripFormatting } = await import('./editor.ts');
const { _orgLogoSave, _orgLogoUrlSave } = await import('./logo.ts');

test('what was typed last is saved also when the window goes at once', async () => {
  openFrame();
  const place = document.body.appendChild(document.createElement('div'));
  await openSignature(place);
  const box = place.querySelector<HTMLTextAreaElement>('#cfgSignature')!;
  box.value = 'Elin\nHale';
  box.dispatchEvent(new Event('input'));
  dispatchEvent(new Event('pagehide'));
  expect(_cfgSave).toHaveBeenCalledExactlyOnceWith({ signature: 'Elin\nHale' }, 'sigSaveStatus', { ms: 1500 });
});

test('the copy for mails is that of the logo that they show', async () => {
  Object.assign(on, {
    _zvLogoAsPng: (source: string) => Promise.resolve(`copy of ${source}`),
    _cachedOrgLogoUrl: 'https://quill.example/logo.svg',
  });
  const svg = 'data:image/svg+xml,1';
  const hosted = document.createElement('input');
  await _orgLogoSave(svg, svg);
  expect(_cfgSave).toHaveBeenLastCalledWith({ orgLogo: svg, orgLogoPng: '' }, expect.anything(), expect.anything());
  await _orgLogoUrlSave(hosted);
  expect(_cfgSave).toHaveBeenLastCalledWith({ orgLogoUrl: '', orgLogoPng: `copy of ${svg}` }, expect.anything(), expect.anything());
});

test('a link keeps the words that it is put on, and what strips it can be undone', async () => {
  Object.assign(on, { showToast: () => {} });
  const place = document.body.appendChild(document.createElement('div'));
  document.getElementById('cfgSignature')?.remove();
  await openSignature(place);
  const box = place.querySelector<HTMLTextAreaElement>('#cfgSignature')!;
  box.value = 'Elin\nVisit our site';
  box.setSelectionRange(11, 19);
  _sigLinkPop(place, false);
  document.querySelector<HTMLInputElement>('#zvSigLinkA')!.value = 'quill.example';
  _sigLinkPopAdd(false);
  const linked = 'Elin\nVisit <a href="https://quill.example" style="color:#0071e3" target="_blank">our site</a>';
  expect(box.value).toBe(linked);
  _sigStripFormatting();
  expect(box.value).toBe('Elin\nVisit our site');
  document.execCommand('undo');
  expect(box.value).toBe(linked);
});

test('a signature of another mail program keeps its lines when it is stripped', () => {
  const box = document.querySelector<HTMLTextAreaElement>('#cfgSignature')!;
  box.value = `<p>Mit freundlichen
    Grüßen</p>\n<p>&nbsp;</p><div>Jörg Weiß<br></div><span>Einkauf</span><br clear="all"><table><tr><td>Tel.</td><td>+49 30 1234</td></tr></table>`;
  _sigStripFormatting();
  expect(box.value).toBe('Mit freundlichen Grüßen\n\nJörg Weiß\nEinkauf\nTel. +49 30 1234');
});

test.each([
  [false, 'tel:+49301234', 'href="tel:+49301234" style="color:#0071e3">+49301234'],
  [false, 'ann@quill.example', 'href="mailto:ann@quill.example" style="color:#0071e3">ann'],
  [false, 'Https://quill.example', 'href="Https://quill.example" style="color:#0071e3" target="_blank">Https'],
  [true, 'mailto:ann@quill.example', 'href="mailto:ann@quill.example" style="color:#0071e3">ann'],
])('a link to what was copied leads there (%s, %s)', (isMail, address, link) => {
  const box = document.querySelector<HTMLTextAreaElement>('#cfgSignature')!;
  box.value = '';
  document.getElementById('zvSigLinkPop')?.remove();
  _sigLinkPop(box, isMail);
  document.querySelector<HTMLInputElement>('#zvSigLinkA')!.value = address;
  _sigLinkPopAdd(isMail);
  expect(box.value).toContain(link);
});

test('a pasted signature leaves out the pictures that only its own program can show', () => {
  const sources = ['file:///C:/Temp/logo.png', 'cid:image001.png@01D', 'https://quill.example/logo.png'];
  const pictures = sources.map((source) => `<img src="${source}">`).join('');
  expect(_sigCleanPasted(`<p>Elin</p>${pictures}`)).toBe('<p>Elin</p><img src="https://quill.example/logo.png">');
});
