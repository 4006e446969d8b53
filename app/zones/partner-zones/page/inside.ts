// What the controls of the screens call by name.
export {
  _zvPzAcctFind,
  _zvPzAdd,
  _zvPzGo,
  _zvPzInvite,
  _zvPzOpen,
  _zvPzPut,
  _zvPzSet,
  _zvPzShare,
  _zvPzTick,
  _zvPzType,
} from './screens.ts';
export { _zvPzSift } from './list.ts';
