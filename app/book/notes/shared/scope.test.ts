import { expect, test } from 'vitest';
import { _meetingScope } from './scope.ts';

test.each([
  ['Internal call with Idris about the renewal', true],
  ['Team sync: we offer 10 %', true],
  ['Internal: they want 12 %, we stay at 10', true],
  ['They have an internal meeting on Friday to decide', false],
  ['Their internal IT must approve it', false],
  ['Internal call, Dana <dana@marsvik.example> joined', false],
  ['Elin <elin@quorvel.example> and Idris <idris@quorvel.example> on the price', true],
])('%j is among the own team: %s', (text, internal) => expect(_meetingScope(text, 'quorvel.example').internal).toBe(internal));
