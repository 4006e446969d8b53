import { expect, test } from 'vitest';
import { nameAtSite } from './named-by-site.ts';

test.each([
  ['penalosa.example', ['Ana Ruiz | Peñalosa S.A.'], 'Peñalosa S.A.'],
  [
    'penalosa.example',
    ['Ana Ruiz', 'Hola,\nPeñalosa is glad to meet you\n--\nAna Ruiz, Ventas\nPeñalosa\nwww.penalosa.example'],
    'Peñalosa',
  ],
  ['mueller-bau.example', ['Jan Müller', 'Grüße\nMüller Bau GmbH · Hafenstr. 4'], 'Müller Bau GmbH'],
  ['northquay.example', ['Ida Berg', 'Northquay Sales Team\nHello\nIda\nBuyer, North Quay Foods'], 'North Quay Foods'],
  ['kovacs.example', ['Kovacs Anna', 'Hello\nKovacs Anna'], 'Kovacs'],
  ['harlow-sons.example', ['Dana Harlow', 'See you\nharlow-sons\nHarlow Marine Ltd'], 'Harlow Sons'],
])('the firm at %s is called as its people write it', (site, texts, name) => expect(nameAtSite(site, ...texts)).toBe(name));
