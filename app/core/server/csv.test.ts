import { encode } from 'iconv-lite';
import { expect, test } from 'vitest';
import { _parseCsvBuffer, decodeText } from './csv.ts';

test('quoted fields hold commas, quotes and line breaks, in the encodings that spreadsheets write', () => {
  const text = '\ufeffName,Note\r\n"Harlow, Sons","""No"",\r\nthen yes"\r\nCafé,""\r\n5" pipe,';
  const table = {
    headers: ['Name', 'Note'],
    rows: [
      ['Harlow, Sons', '"No",\r\nthen yes'],
      ['Café', ''],
      ['5" pipe', ''],
    ],
  };
  expect(_parseCsvBuffer(Buffer.from(text))).toEqual(table);
  expect(_parseCsvBuffer(Buffer.from(text, 'utf16le'))).toEqual(table);
  expect(_parseCsvBuffer(Buffer.from(text.slice(1), 'latin1'))).toEqual(table);
  expect(_parseCsvBuffer(Buffer.from(''))).toEqual({ headers: [], rows: [] });
  expect(_parseCsvBuffer(Buffer.from('a\n'.repeat(6000))).rows).toHaveLength(5000);
});

test('a blank after a comma leaves a quoted field whole', () => {
  const text = 'Name, Company, City\nAnn Lee, "Harlow, Sons & Co", Bath\nBo Lund, 5" pipe, "open, Oslo\n';
  expect(_parseCsvBuffer(Buffer.from(text)).rows).toEqual([
    ['Ann Lee', 'Harlow, Sons & Co', ' Bath'],
    ['Bo Lund', ' 5" pipe', ' "open', ' Oslo'],
  ]);
});

test.each([
  ['windows-1250', 'Firma,Miasto\nŻabka,Wrocław\nKowalski,Łódź'],
  ['windows-1251', 'Компания,Город\nООО Волга,Москва'],
  ['shift_jis', '会社名,担当者\n株式会社日本製鋼,田中太郎'],
  ['euc-kr', '회사명,담당자\n삼성전자,김철수'],
  ['gb18030', '公司名称,联系人\n上海贸易有限公司,王小明'],
  ['windows-1250', 'Příjmení,Firma,Město\nDvořák,Kůň a syn,Plzeň'],
  ['windows-1253', 'Όνομα,Πόλη\nΓιώργος,Αθήνα\nΜαρία,Πάτρα'],
  ['windows-1254', 'Ad,Şehir\nIşık Yılmaz,İstanbul\nÖmer Çağlar,İzmir'],
  ['macintosh', 'Name,City\nJosé Muñoz,München\nÁngel,L’Oréal'],
  ['macintosh', 'Müller'],
  ['cp850', 'Müller'],
  ['windows-1250', 'Iaşi,Piteşti'],
  ['cp850', 'Firma;Straße;Ort\nMüller & Söhne;Königstraße 5;KÖLN\nBäckerei Weiß;Am Café;Düsseldorf'],
  ['utf-16le', 'Name,City\nJosé,München'],
  ['utf-16be', 'Name,City\nJosé,München'],
  ['windows-1252', 'Jørgen Šimek,Maître Þór\n“Zoë”,„Größe“ ‚x‘'],
  ['windows-1252', 'Müller & Söhne,Größe — 5 m³\n————————,L’Oréal'],
])('a text in %s reads as it was written', (page, text) => {
  expect(decodeText(encode(text, page))).toBe(text);
});

test('a text that was kept from being worked out comes back as it was', () => {
  expect(_parseCsvBuffer(Buffer.from(`Name,Note\n't Hooft,'=1+1\n'24,"'=A1(""x"")"`)).rows).toEqual([
    ["'t Hooft", '=1+1'],
    ["'24", '=A1("x")'],
  ]);
  expect(_parseCsvBuffer(Buffer.from('Phone,Zip\n="0441234567","=""01234"""')).rows).toEqual([['0441234567', '01234']]);
});

test('semicolons and tabs part the fields too', () => {
  expect(_parseCsvBuffer(Buffer.from('"Name, full";Revenue\nHarlow;12,5\n'))).toEqual({
    headers: ['Name, full', 'Revenue'],
    rows: [['Harlow', '12,5']],
  });
  expect(_parseCsvBuffer(Buffer.from('Name\tCity\nHarlow; Sons\tBath'))).toEqual({
    headers: ['Name', 'City'],
    rows: [['Harlow; Sons', 'Bath']],
  });
  expect(_parseCsvBuffer(Buffer.from('Name,Tags;\nHarlow,a;b;c'))).toEqual({ headers: ['Name', 'Tags;'], rows: [['Harlow', 'a;b;c']] });
});

test.each([
  ['a comma in the heading of a semicolon file', 'Name;Revenue, net\nHarlow;12,5\n'],
  ['a comma in the heading of a tab file', 'Name\tRevenue, net\nHarlow\t12,5'],
  ['a line that names the mark', 'sep=;\r\nName;Revenue, net\r\nHarlow;12,5\r\n'],
  ['an empty first line', '\r\nName;Revenue, net\r\nHarlow;12,5'],
  ['lone carriage returns', 'Name,"Revenue, net"\rHarlow,"12,5"\r'],
])('a file with %s is cut where it should be', (_, text) => {
  expect(_parseCsvBuffer(Buffer.from(text))).toEqual({ headers: ['Name', 'Revenue, net'], rows: [['Harlow', '12,5']] });
});
