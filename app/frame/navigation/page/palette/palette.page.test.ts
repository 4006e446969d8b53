import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { panel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import { on } from '#core/page/handlers.ts';
import { openMenus, serve } from '../testing.ts';

const companies = ['Bolt Works', 'Blue Bolt', 'Harbour'].map((name, at) => ({
  id: `c${at}`,
  name,
  domain: name === 'Harbour' ? 'harbour.example' : '',
  url: '',
}));
const served = serve({ '/api/config': {}, '/api/company-list': { companies } });
const opened = vi.fn();
vi.stubGlobal('_openEntityPage', opened);
vi.spyOn(console, 'debug').mockReturnValue();
await openMenus(['summary', 'companies', 'config', 'activities']);
await vi.waitFor(() => expect(on._activePanel).toBe('summary'));

const input = (): HTMLInputElement => document.querySelector('#cmdkInput') as HTMLInputElement;
const rows = (): string[] => [...document.querySelectorAll('#cmdkList [role=option] .grow')].map((row) => row.textContent ?? '');
function type(text: string): void {
  input().value = text;
  input().dispatchEvent(new Event('input'));
}

beforeEach(async () => {
  opened.mockClear();
  served.answers['/api/allcontacts'] = { contacts: [] };
  served.answers['/api/search-all'] = { results: [] };
  await userEvent.keyboard('{Control>}k{/Control}');
  await vi.waitFor(() => expect(input()).not.toBeNull());
  return () => on._cmdkClose();
});

test('names typed before the lists are in show when they land, without another key', async () => {
  type('bolt');
  await vi.waitFor(() => expect(rows()).toEqual(['Bolt Works', 'Blue Bolt', 'Ask zovira: bolt']));
  type('har');
  expect(rows()).toEqual(['Harbour', 'Dashboard', 'Ask zovira: har']);
});

test('a page is found by the name that a menu gives it, and by its own title', async () => {
  type('summar');
  expect(rows()).toEqual(['Dashboard', 'Ask zovira: summar']);
  type('calend');
  expect(rows()).toEqual(['Calendar', 'Ask zovira: calend']);
  on._cmdkExec(0);
  expect(on._activePanel).toBe('activities');
  await on.goPanel('summary');
});

test('after Find the next Tab leads into the page, also where it was open already', async () => {
  const own = document.createElement('button');
  document.querySelector('#panel-summary')?.append(own);
  await userEvent.keyboard('{Escape}{Tab}');
  expect(document.activeElement).toBe(own);
  own.remove();
});

test('who began the search at its button in the menus goes on by Tab in the page that was found', async () => {
  await userEvent.keyboard('{Escape}');
  const opener = document.createElement('button');
  document.body.prepend(opener, document.createElement('input'));
  opener.focus();
  await userEvent.keyboard('{Control>}k{/Control}');
  type('summar');
  on._cmdkExec(0);
  const own = document.createElement('button');
  document.querySelector('#panel-summary')?.append(own);
  await userEvent.keyboard('{Tab}');
  expect(document.activeElement).toBe(own);
  own.remove();
  opener.nextElementSibling?.remove();
  opener.remove();
});

test('a saved view is found by its name, and opens on its list', async () => {
  const view = { id: 'v1', name: 'Oslo customers', entityType: 'company', colFilters: {} };
  served.answers['/api/saved-views'] = { ok: true, views: [view] };
  vi.stubGlobal('_svOpenAndApply', vi.fn());
  type('oslo');
  await vi.waitFor(async () => {
    await on._cmdkWarmCache();
    expect(rows()).toEqual([view.name, 'Ask zovira: oslo']);
  });
  on._cmdkExec(0);
  expect(on._svOpenAndApply).toHaveBeenCalledWith(view);
});

test('a list is found by its name', async () => {
  served.answers['/api/entity/list'] = { records: [{ id: 'l1', name: 'Seafood accounts' }] };
  type('seafood acc');
  await vi.waitFor(async () => {
    await on._cmdkWarmCache();
    expect(rows()).toEqual(['Seafood accounts', 'Ask zovira: seafood acc']);
  });
  on._cmdkExec(0);
  expect(opened).toHaveBeenCalledWith('list', 'l1');
});

test('a company is found by the address of any page of its site', async () => {
  const page = 'https://www.harbour.example/about-us';
  type(page);
  await vi.waitFor(() => expect(rows()).toEqual(['Harbour', `Ask zovira: ${page}`]));
  await vi.waitFor(() => expect(served.asked.map(({ query }) => query.get('q'))).toContain('harbour.example'));
});

test('a company on file without its legal form is found by its whole name', async () => {
  type('Harbour GmbH');
  await vi.waitFor(() => expect(rows()).toEqual(['Harbour', 'Ask zovira: Harbour GmbH']));
});

test('a whole question finds what it is about, where no AI answers it', async () => {
  const question = 'When did we last write to Harbour about the pump?';
  served.answers['/api/search-all'] = () => ({
    results:
      served.asked.at(-1)?.query.get('q') === 'Harbour pump'
        ? [{ type: 'note', id: 'n1', title: 'The pump', snippet: '', entityType: 'company', entityId: 'c2', date: '' }]
        : [],
  });
  type(question);
  await vi.waitFor(() => expect(rows()).toEqual(['Harbour', 'The pump', `Ask zovira: ${question}`]));
});

test('a deal is found by the partner whom it is with', async () => {
  served.answers['/api/opportunities'] = { opps: [{ id: 'o1', name: 'Resale', partnerName: 'Alder' }] };
  type('alder');
  await vi.waitFor(async () => {
    await on._cmdkWarmCache();
    expect(rows()).toEqual(['Resale', 'Ask zovira: alder']);
  });
});

test('a phone number finds the company that has it', async () => {
  const hit = { id: 'c9', entityType: 'company', entityLabel: 'Company', name: 'Marsvik' };
  served.answers['/api/entity-search'] = { ok: true, results: [hit, { ...hit, id: 'p9', entityType: 'contact', name: 'Dana' }] };
  type('(503) 555-0148');
  await vi.waitFor(() => expect(rows()).toEqual(['Marsvik', 'Ask zovira: (503) 555-0148']));
});

test('what the server finds joins the rows, unless the user typed on', async () => {
  const late = Promise.withResolvers<unknown>();
  served.answers['/api/allcontacts'] = late.promise;
  type('bolt');
  await vi.waitFor(() => expect(served.asked.at(-1)?.query.get('q')).toBe('bolt'));
  type('');
  late.resolve({ contacts: [{ id: 'p1', firstName: 'Late', lastName: 'Bolton' }] });
  await new Promise((next) => setTimeout(next));
  expect(rows().slice(0, 3)).toEqual(['Dashboard', 'Companies', 'Settings']);
  served.answers['/api/search-all'] = {
    results: [
      { type: 'note', id: 'n1', title: '<i>Bolts</i>', snippet: '', entityType: '', entityId: '' },
      {
        type: 'note',
        id: 'n2',
        title: 'Note',
        snippet: 'Ida from the yard, whom we met in Bergen, wants longer bolts',
        date: '2023-03-08',
        entityType: '',
        entityId: '',
      },
    ],
  };
  type('bolt');
  const found = ['Bolt Works', 'Blue Bolt', 'Late Bolton', '<i>Bolts</i>', '…wants longer bolts', 'Ask zovira: bolt'];
  await vi.waitFor(() => expect(rows()).toEqual(found));
  expect(document.querySelector('#cmdkList')?.textContent).toContain('note · Mar 8, 2023');
  on._cmdkExec(3);
  const toast = document.querySelector('#toasts > :last-child');
  expect([toast?.querySelector('.toast-title')?.textContent, toast?.querySelector('.toast-msg')?.textContent]).toEqual([
    'No destination',
    'This note is not linked to a record.',
  ]);
  panel({ key: 'company-hub', label: 'Mobile log', icon: 'phone', open: () => {} });
  const go = vi.spyOn(on, 'goPanel').mockResolvedValue(true);
  on._cmdkExec(3);
  expect(go).toHaveBeenCalledWith('company-hub');
  go.mockRestore();
});

test('a document is told from its namesake by its account, and opens on that account’s page', async () => {
  const filed = { type: 'document', id: 'd1', title: 'Lease.pdf', snippet: 'The small hall', entityType: 'company', entityId: 'c1' };
  served.answers['/api/search-all'] = { results: [{ ...filed, entityName: 'Harbour' }] };
  type('lease');
  await vi.waitFor(() => expect(document.querySelector('#cmdkList')?.textContent).toContain('document · Harbour · The small hall'));
  const opened: string[] = [];
  const openPage = vi.spyOn(on, '_openEntityPage').mockImplementation(async (_, id) => {
    opened.push(id);
    Object.assign(on, { _entityDetailState: { id } });
  });
  Object.assign(on, { _zvTlDocOpen: (id: string) => opened.push(id) });
  on._cmdkExec(0);
  await vi.waitFor(() => expect(opened).toEqual(['c1', 'd1']));

  // What was said in a meeting is read where it stands, too.
  Object.assign(on, { _zvNoteJumpTo: (id: string) => opened.push(id) });
  on._cmdkOpenContentHit({ ...filed, type: 'note', id: 'n1', date: '' });
  await vi.waitFor(() => expect(opened).toEqual(['c1', 'd1', 'c1', 'n1']));
  openPage.mockRestore();
});

test('a meeting that only a calendar holds opens that calendar on its day', async () => {
  const hit = { type: 'meeting', id: 'm1', title: 'Forecast', snippet: '', date: '2023-03-08T12:00:00Z', entityType: '', entityId: '' };
  served.answers['/api/search-all'] = { results: [hit] };
  Object.assign(on, { _briefOpenCal: vi.fn(), _actDayClick: vi.fn() });
  type('forecast');
  await vi.waitFor(() => expect(document.querySelector('#cmdkList')?.textContent).toContain('Forecastmeeting · Mar 8, 2023'));
  on._cmdkExec(0);
  expect(on._briefOpenCal).toHaveBeenCalledWith(hit.date);
  await vi.waitFor(() => expect(on._actDayClick).toHaveBeenCalledWith('2023-03-08'));
});

test('a page and an action answer to other words that people have for them', async () => {
  type('add company');
  expect(rows()[0]).toBe('New company');
});

test('a line of work is found before it is set up, by its own words alone', () => {
  vi.stubGlobal('_packOffers', [{ id: 'club', label: 'Club or team', also: 'Club or team Head coach' }]);
  type('coach');
  expect(rows()).toEqual(['Club or team', 'Ask zovira: coach']);
  type('cot');
  expect(rows()).not.toContain('Club or team');
});

test('a setting answers to other words that people have for it', async () => {
  settingsCard({ tab: 'look', label: 'Appearance', also: 'theme dark mode', icon: 'palette', open() {} });
  type('Dark mo');
  await vi.waitFor(() => expect(rows()).toEqual(['Appearance', 'Ask zovira: Dark mo']));
  type('dark sail');
  await vi.waitFor(() => expect(rows()).toEqual(['Ask zovira: dark sail']));
});

test('a command that was typed here goes along to the bar that carries it out', async () => {
  type('note Dana Castell wants a probe');
  await vi.waitFor(() => expect(rows()).toEqual(['Type a command', 'Ask zovira: note Dana Castell wants a probe']));
  on._cmdkExec(0);
  await vi.waitFor(() => expect(document.querySelector('#cmdInput')).not.toBeNull());
  await userEvent.keyboard('s');
  expect(document.querySelector<HTMLInputElement>('#cmdInput')?.value).toBe('note Dana Castell wants a probes');
  on.closeCmdBar();
});

test('keys choose a row, and the choice stays on it when others come in between', async () => {
  const people = Promise.withResolvers<object>();
  served.answers['/api/allcontacts'] = () => people.promise;
  type('bolt');
  await vi.waitFor(() => expect(rows()).toEqual(expect.arrayContaining(['Bolt Works', 'Ask zovira: bolt'])));
  await userEvent.keyboard('{ArrowUp}');
  people.resolve({ contacts: [{ id: 'p1', email: 'bolt@x.example' }] });
  await vi.waitFor(() => expect(rows()).toContain('bolt@x.example'));
  expect(document.querySelector('#cmdkList .on')?.textContent).toContain('Ask zovira');
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
  expect(opened).toHaveBeenCalledWith('company', 'c1');
  expect(input()).toBeNull();
});

test('a list that comes late leaves the choice and what the server found where they are', async () => {
  served.answers['/api/allcontacts'] = { contacts: [{ id: 'p1', email: 'bolt@x.example' }] };
  type('bolt');
  await vi.waitFor(() => expect(rows()).toContain('bolt@x.example'));
  await userEvent.keyboard('{ArrowDown}');
  // The letters beside the name come and go with its logo.
  const chosen = (): string | undefined => document.querySelector('#cmdkList .on')?.textContent;
  expect(chosen()).toContain('Blue BoltCompany');
  await on._cmdkWarmCache();
  expect(rows()).toContain('bolt@x.example');
  expect(chosen()).toContain('Blue BoltCompany');
});

test('Enter right after a name opens the person whom only the server knows', async () => {
  served.answers['/api/allcontacts'] = { contacts: [{ id: 'p1', firstName: 'Ingrid', lastName: 'Moreau' }] };
  type('ingrid mor');
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(opened).toHaveBeenCalledWith('contact', 'p1'));
});

test('Enter right after a name opens the company that was added since the lists were read, however often it is pressed', async () => {
  await on._cmdkWarmCache();
  on._cmdkClose();
  const late = Promise.withResolvers<object>();
  served.answers['/api/company-list'] = () => late.promise;
  await userEvent.keyboard('{Control>}k{/Control}');
  await vi.waitFor(() => expect(input()).not.toBeNull());
  await userEvent.keyboard('zeta yard{Enter}{Enter}');
  // By then the server has said that it knows nobody of that name.
  await new Promise((next) => setTimeout(next, 300));
  await userEvent.keyboard('{Enter}');
  late.resolve({ companies: [...companies, { id: 'c7', name: 'Zeta Yard' }] });
  await vi.waitFor(() => expect(opened).toHaveBeenCalledWith('company', 'c7'));
  served.answers['/api/company-list'] = { companies };
});

test('Enter right after a firm’s name opens the firm, though its people are found before the list of firms is in', async () => {
  await on._cmdkWarmCache();
  on._cmdkClose();
  const late = Promise.withResolvers<object>();
  served.answers['/api/company-list'] = () => late.promise;
  served.answers['/api/allcontacts'] = { contacts: [{ id: 'p1', firstName: 'Alba', lastName: 'Suzuki', company: 'Quay Cranes' }] };
  await userEvent.keyboard('{Control>}k{/Control}');
  await vi.waitFor(() => expect(input()).not.toBeNull());
  await userEvent.keyboard('quay{Enter}');
  await vi.waitFor(() => expect(rows()).toContain('Alba Suzuki'));
  late.resolve({ companies: [...companies, { id: 'c8', name: 'Quay Cranes' }] });
  await vi.waitFor(() => expect(opened).toHaveBeenCalled());
  expect(opened.mock.calls).toEqual([['company', 'c8']]);
  served.answers['/api/company-list'] = { companies };
});

test('nothing that answers says so, and Escape closes; no key leads away from under a question', async () => {
  on._cmdkRender([]);
  expect(document.getElementById('cmdkList')?.textContent).toBe('No matches');
  await userEvent.keyboard('{Escape}');
  expect(input()).toBeNull();
  const answer = on.showConfirm('Sure?');
  await userEvent.keyboard('{Control>}k,{/Control}');
  expect([input(), on._activePanel]).toEqual([null, 'summary']);
  await userEvent.keyboard('{Escape}');
  expect(await answer).toBe(false);
});

test('the personal side neither finds nor offers records that it has no page for', async () => {
  served.answers['/api/entity/partner'] = { records: [{ id: 'x1', name: 'Alder Supplies' }] };
  const found = async (): Promise<string[]> => {
    await on._cmdkWarmCache();
    return rows();
  };
  type('alder sup');
  await vi.waitFor(async () => expect(await found()).toEqual(['Alder Supplies', 'Ask zovira: alder sup']));
  localStorage.setItem('zovira_mode', 'life');
  try {
    await vi.waitFor(async () => expect(await found()).toEqual(['Ask zovira: alder sup']));
    type('new deal');
    expect(rows()).toEqual(['Ask zovira: new deal']);
  } finally {
    localStorage.removeItem('zovira_mode');
  }
});

test('a product is found by its article number, and what is a user’s own by its numbers and whose it is', async () => {
  vi.stubGlobal('_edtDef', () => ({ type: 'product', fields: ['name', 'Serial no.', 'Color'] }));
  const scale = { id: 'a1', name: 'Crane scale', sku: 'KW-5', 'Serial no.': 'SN-20', Color: 'green' };
  served.answers['/api/entity/product'] = { records: [{ ...scale, Customer: 'Polar', CustomerRef: 'company:c9' }] };
  for (const term of ['kw-5', 'sn-20', 'polar']) {
    type(term);
    await vi.waitFor(async () => {
      await on._cmdkWarmCache();
      expect(rows()).toEqual(['Crane scale', `Ask zovira: ${term}`]);
    });
  }
  type('green');
  expect(rows()).toEqual(['Ask zovira: green']);
});

test('a lead or deal of a place of the user’s own life stays out of the rows of work', async () => {
  served.answers['/api/company-sides'] = { ok: true, life: ['dentist'], both: [] };
  served.answers['/api/entity/lead'] = {
    records: [
      { id: 'l1', name: 'Bolton Private', companyId: 'dentist' },
      { id: 'l2', name: 'Bolton Work', companyId: 'c1' },
      { id: 'l3', firstName: 'Bolton', lastName: 'Nowhere', email: 'b@x.example' },
    ],
  };
  type('bolton');
  // The lists that the opening asked for may still be on their way.
  await vi.waitFor(async () => {
    await on._cmdkWarmCache();
    expect(rows()).toEqual(['Bolton Nowhere', 'Bolton Work', 'Ask zovira: bolton']);
  });
});
