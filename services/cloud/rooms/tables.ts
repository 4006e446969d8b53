/** Times are ISO texts where they leave the service, and milliseconds where they don't. */
export const tables = `
  CREATE TABLE IF NOT EXISTS rooms (
    token TEXT PRIMARY KEY, owner TEXT NOT NULL, previewKey TEXT NOT NULL, build TEXT NOT NULL, viewers TEXT NOT NULL,
    password TEXT NOT NULL DEFAULT '', expiresAt TEXT NOT NULL DEFAULT '', downAt TEXT NOT NULL DEFAULT '', local TEXT,
    needsAccount INTEGER NOT NULL DEFAULT 0, lastActMs INTEGER NOT NULL DEFAULT 0, createdAt TEXT NOT NULL, updatedAt TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS rooms_owner ON rooms (owner);
  -- Apart from the room, so that a poll reads none of it.
  CREATE TABLE IF NOT EXISTS room_pages (room TEXT PRIMARY KEY, payload TEXT NOT NULL, ask TEXT);
  -- What each install publishes of a page that several feed, and the address of its reader.
  CREATE TABLE IF NOT EXISTS room_parts (
    room TEXT NOT NULL, owner TEXT NOT NULL, reader TEXT NOT NULL, payload TEXT NOT NULL, ask TEXT, PRIMARY KEY (room, owner));
  CREATE INDEX IF NOT EXISTS room_parts_reader ON room_parts (reader);
  CREATE TABLE IF NOT EXISTS room_acts (room TEXT NOT NULL, at TEXT NOT NULL, kind TEXT NOT NULL, act TEXT NOT NULL, PRIMARY KEY (room, at));
  CREATE INDEX IF NOT EXISTS room_acts_kind ON room_acts (room, kind, at);
  CREATE TABLE IF NOT EXISTS room_grants (room TEXT NOT NULL, email TEXT NOT NULL, PRIMARY KEY (room, email));
  -- The browser that took a personal link.
  CREATE TABLE IF NOT EXISTS room_links (room TEXT NOT NULL, ref TEXT NOT NULL, device TEXT NOT NULL, at TEXT NOT NULL, PRIMARY KEY (room, ref));
  -- References of readers who were taken off a Work Zone.
  CREATE TABLE IF NOT EXISTS room_removed (room TEXT NOT NULL, ref TEXT NOT NULL, PRIMARY KEY (room, ref));
  -- Colleagues whom readers suggest: the id is the hash of the link's secret, and the time stays empty until its owner approved.
  CREATE TABLE IF NOT EXISTS room_approvals (
    id TEXT PRIMARY KEY, room TEXT NOT NULL, key TEXT NOT NULL, name TEXT NOT NULL, email TEXT NOT NULL, at TEXT NOT NULL, askedMs INTEGER NOT NULL);
  CREATE INDEX IF NOT EXISTS room_approvals_room ON room_approvals (room);
  -- Readers who signed in by a code and have no personal link.
  CREATE TABLE IF NOT EXISTS room_guests (room TEXT NOT NULL, email TEXT NOT NULL, ref TEXT NOT NULL, name TEXT NOT NULL, PRIMARY KEY (room, email));
  CREATE TABLE IF NOT EXISTS room_sent_codes (
    room TEXT NOT NULL, email TEXT NOT NULL, name TEXT NOT NULL, codeHash TEXT NOT NULL, expiresAt INTEGER NOT NULL, issuedAt INTEGER NOT NULL,
    attempts INTEGER NOT NULL,
    PRIMARY KEY (room, email));
  -- One load of the page.
  CREATE TABLE IF NOT EXISTS room_visits (
    room TEXT NOT NULL, sid TEXT NOT NULL, device TEXT NOT NULL, seenMs INTEGER NOT NULL,
    PRIMARY KEY (room, sid));
  CREATE TABLE IF NOT EXISTS room_time (room TEXT NOT NULL, ref TEXT NOT NULL, tab TEXT NOT NULL, ms INTEGER NOT NULL, PRIMARY KEY (room, ref, tab));
  CREATE TABLE IF NOT EXISTS room_subscribers (room TEXT NOT NULL, email TEXT NOT NULL, ref TEXT NOT NULL, leave TEXT NOT NULL UNIQUE, PRIMARY KEY (room, email));
  -- The address that each browser subscribed.
  CREATE TABLE IF NOT EXISTS room_choices (room TEXT NOT NULL, device TEXT NOT NULL, email TEXT NOT NULL, PRIMARY KEY (room, device));
  CREATE TABLE IF NOT EXISTS room_devices (room TEXT NOT NULL, endpoint TEXT NOT NULL, ref TEXT NOT NULL, keys TEXT NOT NULL, PRIMARY KEY (room, endpoint));
  -- When subscribers last heard of a page's changes, and whether others wait since.
  CREATE TABLE IF NOT EXISTS room_news (room TEXT PRIMARY KEY, toldMs INTEGER NOT NULL, told TEXT NOT NULL);
  -- Pictures and documents by their owner, what readers left by its room.
  CREATE TABLE IF NOT EXISTS room_files (
    shelf TEXT NOT NULL, holder TEXT NOT NULL, h TEXT NOT NULL, mime TEXT NOT NULL, wantedMs INTEGER NOT NULL, bytes BLOB NOT NULL,
    PRIMARY KEY (shelf, holder, h));
  CREATE INDEX IF NOT EXISTS room_files_hash ON room_files (h);
  CREATE TABLE IF NOT EXISTS room_names (name TEXT PRIMARY KEY, kind TEXT NOT NULL, target TEXT NOT NULL, owner TEXT NOT NULL);
  -- Names that a page had before: links that went out lead there until its owner gives the name to another page.
  CREATE TABLE IF NOT EXISTS room_earlier_names (name TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS room_consoles (owner TEXT PRIMARY KEY, keyHash TEXT NOT NULL UNIQUE, salt TEXT NOT NULL);
  -- Rooms that their owner has erased, and no other computer of theirs brings back.
  CREATE TABLE IF NOT EXISTS room_erased (token TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS room_counters (name TEXT PRIMARY KEY, count INTEGER NOT NULL, untilMs INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS room_secrets (name TEXT PRIMARY KEY, value TEXT NOT NULL);`;
