'use strict';

// The programs of the README and the guide run, links lead somewhere, and settings, names and types are those that there
// are.

const assert = require('node:assert/strict');
const { spawn, spawnSync } = require('node:child_process');
const { copyFileSync, existsSync, mkdirSync, readFileSync, readdirSync, rmSync, symlinkSync, writeFileSync } = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const arrow = require('apache-arrow');
const ts = require('typescript');
const tamber = require('..');
const makeRows = require('../examples/rows.cjs');
const { startS3 } = require('./servers.js');
const { temporaryDirectory } = require('./support.js');

const root = path.join(__dirname, '..');
const read = (file) => readFileSync(path.join(root, file), 'utf8');
// The README, and the chapters in the order in which it names them.
const pages = ['README.md', ...new Set([...read('README.md').matchAll(/^- .*\]\((docs\/[^)#]+)/gm)].map(([, file]) => file))];
const all = pages.map(read).join('\n');
const blocks = (language) => [...all.matchAll(new RegExp(`^\`\`\`${language}\n(.*?)^\`\`\``, 'gms'))].map(([, code]) => code);

// All programs of the guide in one, as somebody would type them who reads from top to bottom. `cloud` is a bucket to use.
function program(cloud = { uri: 's3://my-bucket/data', options: [] }) {
  const [, first, ...others] = blocks('js');
  const bucket = "'s3://my-bucket/data', [";
  const mistake = `await tamber.tableUpdate.call(notes, null, { text: "'wrong'" });\n`;
  const rest = others.join('').replace("require('./nightly.cjs')", (undo) => mistake + undo);
  assert(rest.includes(bucket));
  return first.replace(/^}\nmain\(\);\n/m, () =>
    `${rest.replace(bucket, `'${cloud.uri}', [...${JSON.stringify(cloud.options)}, `)}}\nmain();\n`);
}

// A project of a user's own: the README's commands make these links and copy this file.
function project(t) {
  const folder = temporaryDirectory(t);
  mkdirSync(path.join(folder, 'node_modules', '@types'), { recursive: true });
  symlinkSync(root, path.join(folder, 'node_modules', 'tamber'));
  for (const name of ['apache-arrow', '@types/node'])
    symlinkSync(path.join(root, 'node_modules', name), path.join(folder, 'node_modules', name));
  for (const file of ['rows.cjs', 'nightly.cjs']) copyFileSync(path.join(root, 'examples', file), path.join(folder, file));
  return folder;
}

test('the first program runs, also twice', (t) => {
  const folder = project(t);
  writeFileSync(path.join(folder, 'program.js'), blocks('js')[0]);
  const imports = "import * as arrow from 'apache-arrow';\nimport tamber from 'tamber';\nimport makeRows from './rows.cjs';\n";
  writeFileSync(path.join(folder, 'program.mjs'),
    imports + blocks('js')[0].replace(/^const (arrow|tamber) = .*\n/gm, '').replace("require('./rows.cjs')", 'makeRows'));
  for (const file of ['program.js', 'program.js', 'program.mjs']) {
    const { stdout, stderr } = spawnSync(process.execPath, [file], { cwd: folder, encoding: 'utf8' });
    assert.equal(stdout, 'Dune 1965\nSolaris 1961\n', stderr);
  }
  // A table that can't be made isn't one that is missing.
  rmSync(path.join(folder, 'data', 'books.tamber'), { recursive: true });
  writeFileSync(path.join(folder, 'data', 'books.tamber'), '');
  assert.match(spawnSync(process.execPath, ['program.js'], { cwd: folder, encoding: 'utf8' }).stderr, /Not a directory/);
});

test('links lead somewhere, and to each chapter', () => {
  assert.deepEqual(readdirSync(path.join(root, 'docs')).map((file) => `docs/${file}`).sort(), pages.slice(1).sort());
  const anchors = (file) => [...read(file).matchAll(/^#+ (.*)/gm)].map(([, title]) =>
    title.toLowerCase().replace(/[^\p{L}\p{N}\s-]/gu, '').replaceAll(' ', '-'));
  for (const page of pages)
    for (const [, file, anchor] of read(page).matchAll(/\]\((?!https:)([^)#]*)#?([^)]*)\)/g)) {
      const target = file ? path.join(path.dirname(page), file) : page;
      assert(existsSync(path.join(root, target)), `${page}: ${file}`);
      if (anchor) assert(anchors(target).includes(anchor), `${page}: ${file}#${anchor}`);
    }
});

test('every program of the guide runs', async (t) => {
  const folder = project(t);
  const cloud = await startS3(t);
  writeFileSync(path.join(folder, 'program.js'), program(cloud));
  const run = spawn(process.execPath, ['program.js'], { cwd: folder });
  let output = '';
  run.stdout.on('data', (data) => (output += data));
  run.stderr.on('data', (data) => (output += data));
  assert.equal(await new Promise((resolve) => run.on('close', resolve)), 0, output);
  assert.match(output, /^Water the tomatoes 0.02/m);
  assert.match(output, /^1 2$/m);
  assert.match(output, /numIndexedRows: 3/);
});

test('rows that a search gave can be written again', (t) => {
  const [, first] = blocks('js');
  const program = first.replace(/^main\(\);\n/m, `main().then(async () => {
  const notes = await tamber.databaseOpenTable.call(await tamber.databaseNew('data', [], 0), 'notes');
  const read = async () => arrow.tableFromIPC(await tamber.tableSearch.call(notes, { _prefilter: true }, false)).toArray();
  const floor = new arrow.Field('floor', new arrow.Int32(), true);
  columns.place = new arrow.Struct([new arrow.Field('lines', new arrow.List(new arrow.Field('item', new arrow.Utf8()))), floor]);
  await tamber.tableAdd.call(notes, rows((await read()).map((row) => ({ ...row, place: { lines: ['Mill Lane 2'] } }))), 'overwrite');
  const before = await read();
  const [one, other] = before;
  require('node:assert').equal(one.place.floor, null);  // it was missing
  await tamber.tableAdd.call(notes, rows([one, { ...other, place: { ...other.place } }]), 'overwrite');
  require('node:assert').equal(JSON.stringify(await read()), JSON.stringify(before));
});\n`);
  for (const name of ['apache-arrow', 'apache-arrow/Arrow.es2015.min']) {
    const folder = project(t);
    writeFileSync(path.join(folder, 'program.js'), program.replace("'apache-arrow'", `'${name}'`));
    const { status, stderr } = spawnSync(process.execPath, ['program.js'], { cwd: folder, encoding: 'utf8' });
    assert.equal(status, 0, stderr);
  }
});

// `columns` and `rows` of the guide.
function guide() {
  const [, first] = blocks('js');
  const [columns] = first.match(/^const columns = {.*?^};$/ms);
  return new Function('arrow', 'makeRows', `${columns}return { columns, rows: makeRows(arrow, columns, 'id') };`)(arrow, makeRows);
}

test('the rows of the guide keep each vector as `vectorFromArray` does', async (t) => {
  const { columns, rows } = guide();
  const database = await tamber.databaseNew(temporaryDirectory(t), []);
  for (const [item, full] of [[new arrow.Float32(), [1, 0.5, -3]], [new arrow.Float64(), [1, 0.5, -3]], [new arrow.Uint8(), [1, 5, 3]]]) {
    columns.vector = new arrow.FixedSizeList(3, new arrow.Field('item', item, true));
    const read = (vector) => Array.from(vector, (value) => value && [...value]);
    for (const vectors of [
      [], [full], [full, null], [null], [full, [1, null, 2]], [new Float32Array(full), new Float64Array(full), Buffer.from(full)],
    ]) {
      const file = rows(vectors.map((vector) => ({ vector })), ['vector']);
      const plain = vectors.map((vector) => vector && [...vector]);
      assert.deepEqual(read(arrow.tableFromIPC(file).getChild('vector')), read(arrow.vectorFromArray(plain, columns.vector)));
      // The table may get rows without a vector later.
      const table = await tamber.tableCreate.call(database, 'vectors', file, 'overwrite');
      await tamber.tableAdd.call(table, rows([{}], ['vector']), 'append');
      // What a search gave are vectors of Arrow.
      const found = arrow.tableFromIPC(await tamber.tableSearch.call(table, { _prefilter: true }, false));
      const again = arrow.tableFromIPC(rows(found.toArray(), ['vector']));
      assert.deepEqual(read(again.getChild('vector')), read(found.getChild('vector')));
    }
  }
});

test('the rows of the guide refuse what `apache-arrow` would change', () => {
  const { columns, rows } = guide();
  columns.done = new arrow.Bool();
  columns.size = new arrow.Float64();
  columns.big = new arrow.Int64();
  columns.place = new arrow.Struct([new arrow.Field('floor', new arrow.Int32(), true)]);
  columns.file = new arrow.Binary();
  columns.hash = new arrow.FixedSizeBinary(2);
  columns.opens = new arrow.TimeSecond();
  columns.language = new arrow.Dictionary(new arrow.Utf8(), new arrow.Int32());
  for (const [name, ...values] of [
    ['id', '6f1c', 9.5, Date.now()], ['text', {}, 5], ['created', '2024', new Date(''), false], ['done', 'true', 0],
    ['size', '5', NaN], ['big', 5], ['tags', 'ab', [1]], ['file', Buffer.from('a').toJSON()],
    ['hash', Buffer.from('a')], ['opens', '12:30'], ['language', {}],
    ['vector', [1, 2], new Float32Array(4), ['a', 0, 0], [NaN, 0, 0], [null, 0, 0]],
    ['place', { floor: '2' }, '{}', [2], new Map([['floor', 2]]), Promise.resolve()],
  ])
    for (const value of values)
      assert.throws(() => rows([{}, { [name]: value }], [name]), new RegExp(`^TypeError: ${name} of row 1: `), `${name}: ${value}`);
  for (const id of [null, '']) assert.throws(() => makeRows(arrow, { id: new arrow.Utf8() }, 'id')([{ id }]), /needs its id/);
  for (const row of [undefined, Promise.resolve({ id: 1 }), [1], '{}']) assert.throws(() => rows([row]), /each row is an object/);
  assert.throws(() => makeRows(arrow, columns, 'key'), /has no key/);
  assert.throws(() => rows([{ id: 1 }, { id: 2 }, { id: 1 }]), /id: 1 comes twice/);
  const day = makeRows(arrow, { day: new arrow.DateDay() }, 'day');
  assert.throws(() => day([{ day: new Date(0) }, { day: new Date(1) }]), /comes twice/);
});

test('an upsert of all rows with the condition of the guide misses no change, and keeps the index', async (t) => {
  const { columns, rows } = guide();
  columns.changed = columns.created;
  const [, condition] = read('docs/changes.md').match(/`'(.*source.*target.*)'`/);
  const [one, other] = [new Date(1), new Date(2)];
  const dates = [[one, one], [one, other], [null, one], [one, null], [null, null]];
  const night = (n) => rows(dates.map((pair, id) => ({ id, text: `${n}`, changed: pair[n] })), ['id', 'text', 'changed']);
  const table = await tamber.tableCreate.call(await tamber.databaseNew(temporaryDirectory(t), []), 'notes', night(0), 'create');
  await tamber.tableCreateScalarIndex.call(table, 'id', true);
  await tamber.tableMergeInsert.call(table, 'id', true, condition, true, false, null, night(1));
  assert.equal(await tamber.tableCountRows.call(table, "id > 0 AND text = '1'"), 4);
  assert.equal((await tamber.tableIndexStats.call(table, 'id_idx'))?.numIndexedRows, 1);
});

test('the nightly program saves all tables, whatever happens to them later', async (t) => {
  const folder = project(t);
  const blob = new arrow.Field('map', new arrow.Binary(), true, new Map([['tamber-schema:storage-class', 'blob']]));
  const schema = new arrow.Schema([new arrow.Field('id', new arrow.Int32()), blob]);
  const columns = { id: arrow.vectorFromArray([1], new arrow.Int32()), map: arrow.vectorFromArray([new Uint8Array(9)], blob.type) };
  const row = arrow.tableToIPC(new arrow.Table(schema, columns), 'file');
  const database = await tamber.databaseNew(path.join(folder, 'data'), [], 0);
  const notes = await tamber.tableCreate.call(database, 'notes', row, 'create');
  await tamber.tableAdd.call(notes, row, 'append');
  await tamber.tableCreate.call(database, 'maps', row, 'create');
  mkdirSync(path.join(folder, 'data', 'half.tamber', '_versions'), { recursive: true });  // as a killed program leaves it
  const backup = path.join(folder, 'data', 'backup');
  const old = Array.from({ length: 15 }, (_, day) => `2020-02-${day + 10}T000000`);
  for (const name of ['2020-01-01T000000.part', '2020-01-02T000000-mine', ...old])
    mkdirSync(path.join(backup, name), { recursive: true });

  const { status, stderr } = spawnSync('env', ['-i', process.execPath, path.join(folder, 'nightly.cjs')], { cwd: '/', encoding: 'utf8' });
  assert.equal(status, 0, stderr);
  const made = readdirSync(backup).sort();
  assert.deepEqual(made.slice(0, -1), ['2020-01-02T000000-mine', ...old.slice(1)]);
  await tamber.tableDelete.call(notes, 'true');
  await tamber.tableCleanupOldVersions.call(notes, 0, true);
  const saved = await tamber.databaseNew(path.join(backup, made.at(-1)), [], 0);
  for (const [name, count] of [['notes', 2], ['maps', 1]]) {
    const table = await tamber.databaseOpenTable.call(saved, name);
    await tamber.tableAdd.call(table, row, 'append');  // needs the blobs
    assert.equal(await tamber.tableCountRows.call(table), count + 1);
  }

  // If a file is missing, or others remove the version that is being saved, that is no backup.
  await tamber.tableCreate.call(database, 'lost', row, 'create');
  rmSync(path.join(folder, 'data', 'lost.tamber', 'data'), { recursive: true });
  writeFileSync(path.join(folder, 'others.cjs'), `const fs = require('node:fs'), { linkSync } = fs;
    fs.linkSync = (from, to) => (linkSync(from, to), from.includes('maps.tamber/_versions') && fs.rmSync(from));`);
  const failed = spawnSync(process.execPath, ['-r', './others.cjs', 'nightly.cjs'], { cwd: folder, encoding: 'utf8' });
  assert.match(failed.stderr, /^lost: .*\nmaps: .*not found\n$/);
  assert.equal(failed.status, 1);
  assert.equal(readdirSync(backup).filter((name) => !name.endsWith('.part')).sort().at(-1), made.at(-1));
});

test('what a paint of the first example lacks is null', (t) => {
  const folder = project(t);
  const program = read('examples/first-steps.js').replace("'..'", "'tamber'").replace('price: 24, tins: 3', 'price: 24');
  writeFileSync(path.join(folder, 'program.js'), program);
  const { stdout, stderr } = spawnSync(process.execPath, ['program.js'], { cwd: folder, encoding: 'utf8' });
  assert.match(stdout, /Night blue .* null tins/, stderr);
});

test('imports by name find all functions', (t) => {
  const folder = project(t);
  writeFileSync(path.join(folder, 'all.mjs'), `import { ${Object.keys(tamber).join(', ')} } from 'tamber';`);
  const { status, stderr } = spawnSync(process.execPath, ['all.mjs'], { cwd: folder, encoding: 'utf8' });
  assert.equal(status, 0, stderr);
});

test('the types fit every program, and find mistakes', (t) => {
  const folder = project(t);
  // Only our own types are looked at: those of apache-arrow refuse much that works.
  const untyped = path.join(folder, 'untyped.d.ts');
  writeFileSync(untyped, "declare module 'apache-arrow';");
  const compile = (files) => {
    const options = {
      allowJs: true, checkJs: true, noEmit: true, skipLibCheck: true, target: ts.ScriptTarget.ESNext,
      module: ts.ModuleKind.NodeNext, moduleResolution: ts.ModuleResolutionKind.NodeNext, types: ['node'],
      typeRoots: [path.join(root, 'node_modules', '@types')],
    };
    const compiled = ts.createProgram([untyped, ...files], options);
    return ts.getPreEmitDiagnostics(compiled).map(({ file, start, messageText }) =>
      `${file && path.basename(file.fileName)}:${file?.getLineAndCharacterOfPosition(start).line + 1} ${ts.flattenDiagnosticMessageText(messageText, '\n')}`);
  };
  const file = path.join(folder, 'program.js'), short = path.join(folder, 'short.js');
  writeFileSync(file, program());
  writeFileSync(short, blocks('js')[0]);
  const examples = readdirSync(path.join(root, 'examples')).filter((name) => name.endsWith('.js'));
  assert.deepEqual(compile([file, short, ...examples.map((name) => path.join(root, 'examples', name))]), []);

  const declared = [...read('index.d.ts').matchAll(/^export (?:const|function) (\w+)/gm)].map(([, name]) => name);
  assert.deepEqual(declared.toSorted(), Object.keys(tamber).toSorted());

  const begin = "const tamber = require('tamber');\nasync function main() {\n  const database = await tamber.databaseNew('x', []);\n" +
    "  const table = await tamber.databaseOpenTable.call(database, 't');\n  ";
  for (const [code, message] of [
    ["tamber.tableSearch.call(table, { _prefilter: true, _fitler: 'id = 1' }, false)", /'_fitler' does not exist.*'_filter'/],
    ["tamber.tableSearch.call(table, { _prefilter: true })", /Expected 3 arguments/],
    ["tamber.tableSearch.call(table, { _prefilter: true, _queryVector: [1] }, false)", /_nprobes/],
    ["tamber.tableAlterColumns.call(table, [{ path: 'id', nullable: false }])", /'false' is not assignable/],
    ["tamber.tableCountRows.call(database)", /not assignable/],
    ["tamber.tableCompactFiles.call(table, { targetRows: 5 })", /'targetRows' does not exist/],
  ]) {
    writeFileSync(file, `${begin}${code};\n}`);
    assert.match(compile([file]).join('\n'), message, code);
  }
});

test('each setting and each function of SQL is named', () => {
  const settings = read('src/platform/base/settings.h').match(/TAMBER_\w+/g);
  assert(settings.length > 10);
  const engine = 'src/platform/engine';
  const functions = readdirSync(path.join(root, engine)).filter((file) => file.endsWith('_functions.cc'))
    .flatMap((file) => [...read(path.join(engine, file)).matchAll(/^ +\{"([a-z]\w+)", choose/gm)].map(([, name]) => name));
  assert(functions.length > 30);
  assert.deepStrictEqual([...settings, ...functions].filter((name) => !all.includes(`\`${name}\``)), []);
});
