interface InTurn {
  /** Writes after what is being written already. */
  write<Answer>(work: () => Promise<Answer>): Promise<Answer>;
  /** Reads once that is done, and again where something was written meanwhile. */
  read<Answer>(work: () => Promise<Answer>): Promise<Answer>;
}

/** For what a window reads and also changes: on a slow day an answer comes after a change that it doesn't know of, and would undo it. */
export function inTurn(): InTurn {
  let written: Promise<unknown> = Promise.resolve();
  const read: InTurn['read'] = async (work) => {
    const before = written;
    await before;
    const answer = await work();
    return before === written ? answer : read(work);
  };
  return {
    read,
    write(work) {
      const writing = written.then(work);
      written = writing.catch(() => undefined);
      return writing;
    },
  };
}
