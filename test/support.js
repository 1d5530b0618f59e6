'use strict';

const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { tableFromIPC, tableFromJSON, tableToIPC } = require('apache-arrow');
const tamber = require('..');

// A new folder that goes with the test.
function temporaryDirectory(t) {
  const directory = fs.mkdtempSync(path.join(os.tmpdir(), 'tamber-test-'));
  t.after(() => fs.rmSync(directory, { recursive: true, force: true }));
  return directory;
}

const connect = (t, options = []) => tamber.databaseNew(temporaryDirectory(t), options);

// Rows as the addon takes them, from ordinary objects or from a table.
const ipc = (rows) => Buffer.from(tableToIPC(Array.isArray(rows) ? tableFromJSON(rows) : rows, 'file'));

const createTable = (database, name, rows) => tamber.tableCreate.call(database, name, ipc(rows), 'create');
const addRows = (table, rows) => tamber.tableAdd.call(table, ipc(rows), 'append');

// Rows as ordinary objects again; 64-bit integers become numbers.
const plain = (value) => JSON.parse(JSON.stringify(value, (_, item) => (typeof item === 'bigint' ? Number(item) : item)));
async function search(table, query = {}) {
  const result = await tamber.tableSearch.call(table, { _prefilter: true, _nprobes: 20, ...query }, false);
  return plain(tableFromIPC(result).toArray().map((row) => row.toJSON()));
}

// Chance that is the same in every run.
function random(seed) {
  let state = seed;
  const next = () => (state = (state * 48271) % 2147483647) / 2147483647;
  const below = (count) => Math.floor(next() * count);
  return { chance: (share) => next() < share, below, pick: (items) => items[below(items.length)] };
}

module.exports = { addRows, connect, createTable, ipc, plain, random, search, tamber, temporaryDirectory };
