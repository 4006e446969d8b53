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
  ['harlow-sons.example', ['Dana Harlow', 'See you\nharlow-sons\nHarlow Marine Ltd'], 'Harlow Sons'],
])('the firm at %s is called as its people write it', (site, texts, name) => expect(nameAtSite(site, ...texts)).toBe(name));
