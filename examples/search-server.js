'use strict';

// A search server for snippets of text with tags and dates, with a page to search in:
//
//   node examples/search-server.js            serves http://localhost:8080 from the folder `snippets`
//   node examples/search-server.js add FILE   adds or replaces whole snippets, from a JSON file, while the server runs
//   node examples/search-server.js tidy       what the server does every night by itself
//
// The environment's PORT and DATA change the port and the folder.

const { readFileSync } = require('node:fs');
const http = require('node:http');
const arrow = require('apache-arrow');
const tamber = require('..');  // in your project: 'tamber'

// Meaning by counting words: a stand-in for a real embedding model, which you would call here.
const dimension = 256;
async function embed(text) {
  const vector = new Array(dimension).fill(0);
  for (const word of text.toLowerCase().match(/[\p{L}\p{N}]+|\p{S}/gu) ?? []) {
    let hash = 0;
    for (const letter of word.slice(0, 5)) hash = (hash * 31 + letter.codePointAt(0)) % 1_000_003;
    vector[hash % dimension] += 1;
  }
  const length = Math.hypot(...vector) || 1;
  return vector.map((value) => value / length);
}

const rows = require('./rows.cjs')(arrow, {
  id: new arrow.Utf8(),
  text: new arrow.Utf8(),
  tags: new arrow.List(new arrow.Field('item', new arrow.Utf8())),
  created: new arrow.TimestampMillisecond(),
  vector: new arrow.FixedSizeList(dimension, new arrow.Field('item', new arrow.Float32())),
}, 'id');

// With 0 seconds, each search sees what other processes have written.
async function openTable() {
  const database = await tamber.databaseNew(process.env.DATA ?? 'snippets', [], 0);
  // Of several processes that start at once, one creates it.
  return tamber.tableCreate.call(database, 'snippets', rows([]), 'create').catch((error) => {
    if (!error.message.endsWith('already exists')) throw error;
    return tamber.databaseOpenTable.call(database, 'snippets');
  });
}

async function save(table, snippets) {
  const byId = new Map();  // an id that comes twice would make two rows
  for (const snippet of snippets) {
    const { id, text, tags = [], created } = snippet;
    const date = new Date(created ?? Date.now());
    if (typeof id !== 'string' || typeof text !== 'string' || !Array.isArray(tags) || Number.isNaN(+date))
      throw new TypeError('a snippet has an id and a text, and may have tags and a date');
    byId.set(id, { ...snippet, tags: tags.map(String), created: date, vector: await embed(text) });
  }
  await tamber.tableMergeInsert.call(table, 'id', true, null, true, false, null, rows([...byId.values()]));
  return byId.size;
}

// What users type becomes a text in SQL, and can't end it.
const quote = (text) => `'${String(text).replaceAll("'", "''")}'`;
function timestamp(date) {
  const text = new Date(date).toISOString();
  if (!/^\d{4}-/.test(text)) throw new RangeError('a year has four digits');
  return `timestamp ${quote(text)}`;
}

async function search(table, { text = '', tag = '', since = '' }) {
  const conditions = [];
  if (tag) conditions.push(`array_has(tags, ${quote(tag)})`);
  if (since) conditions.push(`created >= ${timestamp(since)}`);
  const find = async (query) =>
    arrow.tableFromIPC(await tamber.tableSearch.call(table, { _prefilter: true, ...query }, false));
  const query = { _select: ['id', 'text', 'tags', 'created'], _limit: 20 };
  if (conditions.length) query._filter = conditions.join(' AND ');
  if (text) {
    Object.assign(query, { _queryVector: [...await embed(text)], _nprobes: 20, _metricType: 'cosine' });
  } else {  // the newest: a limit alone takes the first rows
    const dates = await find({ ...query, _select: ['id', 'created'], _limit: undefined });
    if (dates.numRows === 0) return [];
    const created = [...dates.getChild('created')];  // rows of Arrow take several times as long to sort
    const newest = [...created.keys()].sort((one, other) => created[other] - created[one]).slice(0, 20);
    query._filter = `id IN (${newest.map((row) => quote(dates.get(row).id))})`;
  }
  const found = (await find(query)).toArray();
  if (!text) found.sort((one, other) => other.created - one.created);
  return found.map(({ id, text, tags, created }) =>
    ({ id, text, tags: [...(tags ?? [])], created: new Date(created).toISOString() }));
}

// Each write adds files and a version. Once a day, old versions go, and few large files take the place of the others. With
// thousands of writes a day, see docs/running.md.
async function tidy() {
  const table = await openTable();  // a handle of its own, because the writes of one wait for each other
  const { metrics } = await tamber.tableCleanupOldVersions.call(table, 7 * 24 * 60);
  await tamber.tableCompactFiles.call(table, { targetRowsPerFragment: 50_000 });
  return metrics;
}

const page = `<!doctype html><meta charset="utf-8"><title>Snippets</title>
<style>body { font: 16px system-ui; max-width: 40em; margin: 2em auto } article { margin: 1em 0 } small { color: #777 }</style>
<form><input name="text" placeholder="Words" autofocus> <input name="tag" placeholder="Tag"> <input name="since" type="date">
<button>Search</button></form><main></main>
<script>
const form = document.querySelector('form'), main = document.querySelector('main');
async function show(event) {
  event?.preventDefault();
  const answer = await fetch('/search?' + new URLSearchParams(new FormData(form)));
  const found = await answer.json();
  main.replaceChildren(...found.map(({ text, tags, created }) => {
    const article = document.createElement('article'), about = document.createElement('small');
    about.textContent = ' ' + created.slice(0, 10) + ' ' + tags.join(', ');
    article.append(text, about);
    return article;
  }));
}
form.addEventListener('submit', show);
show();
</script>`;

async function body(request) {
  let text = '';
  for await (const chunk of request.setEncoding('utf8'))
    if ((text += chunk).length > 10_000_000) throw new TypeError('too many snippets at once');
  return JSON.parse(text);
}

async function answer(table, request) {
  const url = new URL(request.url, 'http://localhost');
  switch (`${request.method} ${url.pathname}`) {
    case 'GET /': return page;
    case 'GET /search': return search(table, Object.fromEntries(url.searchParams));
    case 'POST /snippets': return { saved: await save(table, await body(request)) };
    case 'DELETE /snippets':
      await tamber.tableDelete.call(table, `id = ${quote(url.searchParams.get('id'))}`);
      return {};
    default: return undefined;
  }
}

async function serve() {
  const table = await openTable();
  const server = http.createServer(async (request, response) => {
    let status = 200, content;
    try {
      content = await answer(table, request);
      if (content === undefined) [status, content] = [404, { error: 'there is no such page' }];
    } catch (error) {
      const theirs = error instanceof TypeError || error instanceof SyntaxError || error instanceof RangeError;
      if (!theirs) console.error(error);
      [status, content] = theirs ? [400, { error: error.message }] : [500, { error: 'that did not work' }];
    }
    const html = typeof content === 'string';
    response.writeHead(status, { 'content-type': html ? 'text/html; charset=utf-8' : 'application/json' });
    response.end(html ? content : JSON.stringify(content));
  });
  server.listen(Number(process.env.PORT ?? 8080), '127.0.0.1', () => {
    const { port } = /** @type {import('node:net').AddressInfo} */ (server.address());
    console.log(`Search at http://localhost:${port}`);
  });
  const tidyNow = () => tidy().catch(console.error);
  tidyNow();
  setInterval(tidyNow, 24 * 60 * 60_000).unref();
}

async function main() {
  const [command, file] = process.argv.slice(2);
  if (command === undefined) return serve();
  if (command === 'add' && file) return console.log(await save(await openTable(), JSON.parse(readFileSync(file, 'utf8'))), 'saved');
  if (command === 'tidy') return console.log('old versions removed:', (await tidy()).oldVersions);
  console.error('usage: search-server.js [add FILE | tidy]');
  process.exitCode = 2;
}
main();
