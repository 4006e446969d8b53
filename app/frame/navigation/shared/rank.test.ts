import { expect, test } from 'vitest';
import { holds, searched } from '#core/shared/searched.ts';
import { _cmdkFuzzy, _cmdkRank, _cmdkTop } from './rank.ts';

test.each([
  ['Bolt', '', 5],
  [' bolt ', '', 5],
  ['Bölt', '', 5],
  ['Bolt Works', '', 4],
  ['Blue Bolt', '', 3],
  ['Thunderbolt', '', 2],
  ['Acme', 'bolt.example', 2],
  ['Acme b', 'olt', 1],
  ['Big Oak Lumber Trading', '', 1],
  ['Tolb', '', 0],
  ['Thunderbolt bolts', '', 3],
  ['', 'x bolt', 2],
])('%j with %j answers to bolt with %i', (name, extra, rank) => {
  expect(_cmdkRank(name, extra, ' BOLT ')).toBe(rank);
});

test.each([
  ['Müller', 'mueller'],
  ['Søren Sørensen', 'soerensen'],
  ['Århus Is', 'aarhus'],
  ['Müller', 'muller'],
  ['Siobhán O’Brien‑Šmíd', "o'brien-smid"],
  ['Siobhán O’Brien', 'obrien'],
  ["Dan O'Neil", 'o’neil'],
  ["Dan O'Neil", 'oneil'],
  ["Müller's Mill", "mueller's"],
  ['Vesper Ice & Fuel', 'ice and fuel'],
  ['Müller & Söhne', 'mueller and soehne'],
  ['ＡＢＣ商事', 'abc商事'],
  ['ﾔﾏﾄ運輸', 'ヤマト'],
  ['髙橋 ひろ子', '高橋'],
  ['渡邊', '渡辺'],
])('%s answers to %s', (name, term) => {
  expect([_cmdkRank(name, '', term) > 1, holds(name, term), holds('Joan Blum', 'joe')]).toEqual([true, true, false]);
});

test.each([
  ['Coca-Cola', '', 'coca cola'],
  ['Coca Cola', '', 'coca-cola'],
  ['Procter and Gamble', '', 'procter & gamble'],
  ['Joan Blum', '', 'blum, joan'],
  ['Renewal 2026', 'Harlow Foods', 'harlow renewal'],
])('%s of "%s" answers to the words of "%s"', (name, extra, term) => {
  const found = _cmdkTop(
    [{ name, extra }],
    (one) => one.name,
    (one) => one.extra,
    term,
    1,
  );
  expect([_cmdkRank(name, extra, term), found.length]).toEqual([2, 1]);
  expect(_cmdkRank(name, extra, `${term} zz`)).toBe(0);
});

test('every name answers to nothing typed', () => {
  expect([_cmdkRank('x', '', ' '), _cmdkFuzzy('x', '')]).toEqual([1, true]);
});

test('the best lead, equal ones go by name, and the cut comes last', () => {
  const names = ['Bolt zone', 'Bolt b', 'Bolt d', 'bolt c', 'Bolt a', 'Bolt e', 'Bolt f', 'Bolt'];
  const list = names.map((name) => ({ name }));
  expect(_cmdkTop(list, (one) => one.name, undefined, 'bolt', 6).map((one) => one.name)).toEqual([
    'Bolt',
    'Bolt a',
    'Bolt b',
    'bolt c',
    'Bolt d',
    'Bolt e',
  ]);
});

test.each([
  ['harlow -ann', ['Anna Harlow', 'Harlow - Bonn', 'Jo Harlow']],
  ['harlow -ann -jo', ['Anna Harlow', 'Harlow - Bonn']],
  ['harlow -', ['Anna Harlow', 'Harlow - Bonn', 'Ánn Harlow', 'Jo Harlow', 'Jo-Ann Harlow']],
  ['harlow - b', ['Harlow - Bonn']],
  ['jo-ann', ['Jo-Ann Harlow']],
])('%s leaves out the names with a word behind a minus', (term, names) => {
  const list = ['Ánn Harlow', 'Anna Harlow', 'Jo Harlow', 'Jo-Ann Harlow', 'Harlow - Bonn'];
  expect(_cmdkTop(list, (one) => one, undefined, term, 6).toSorted()).toEqual(names.toSorted());
});

test('a record without a sound name keeps no other from being found', () => {
  const list = [{ name: null }, { name: 42 }, { name: 'Bolt' }] as unknown as { name: string }[];
  expect(
    _cmdkTop(
      list,
      (one) => one.name,
      (one) => one.name,
      'bolt',
      6,
    ),
  ).toEqual([{ name: 'Bolt' }]);
});

test('a quick search finds what the plain rank finds', () => {
  const words = ['cold', 'room', 'bolt', 'sea', 'é-farm', 'a1'];
  const list = words.flatMap((one) => words.map((two) => ({ name: `${one} ${two}`, site: `${two}${one}.example` })));
  for (const term of ['c', 'ol', 'cld', 'room s', 'é', '1', 'xmpl', 'zz']) {
    const ranked = list.map((one) => ({ one, rank: _cmdkRank(one.name, one.site, term) })).filter(({ rank }) => rank);
    ranked.sort((a, b) => b.rank - a.rank || (searched(a.one.name) < searched(b.one.name) ? -1 : 1));
    expect(
      _cmdkTop(
        list,
        (one) => one.name,
        (one) => one.site,
        term,
        5,
      ),
    ).toEqual(ranked.slice(0, 5).map(({ one }) => one));
  }
});
