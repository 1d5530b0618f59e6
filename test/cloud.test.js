'use strict';

const assert = require('node:assert');
const { spawn } = require('node:child_process');
const { once } = require('node:events');
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const arrow = require('apache-arrow');
const { startAzure, startGoogle, startManifestStore, startS3, tls } = require('./servers.js');
const { addRows, createTable, random, search, tamber } = require('./support.js');

const stores = { s3: startS3, az: startAzure, gs: startGoogle, 's3+ddb': startManifestStore };

for (const [name, start] of Object.entries(stores)) {
  test(`${name}: a table lives in a bucket`, async (t) => {
    const { options, uri } = await start(t);
    const database = await tamber.databaseNew(uri, options);
    assert.deepStrictEqual(await tamber.databaseTableNames.call(database), []);
    const planets = await createTable(database, 'planets', [{ name: 'Earth', moons: 1 }]);
    await addRows(planets, [{ name: 'Mars', moons: 2 }, { name: 'Venus', moons: 0 }]);
    await tamber.tableUpdate.call(planets, "name = 'Mars'", { moons: 'moons + 10' });
    await tamber.tableDelete.call(planets, "name = 'Venus'");
    await assert.rejects(createTable(database, 'planets', [{ name: 'Pluto' }]), /already exists/);

    const other = await tamber.databaseNew(uri, options);
    assert.deepStrictEqual(await tamber.databaseTableNames.call(other), ['planets']);
    const opened = await tamber.databaseOpenTable.call(other, 'planets');
    const rows = await search(opened, { _filter: 'moons > 0' });
    assert.deepStrictEqual(rows, [{ name: 'Earth', moons: 1 }, { name: 'Mars', moons: 12 }]);

    await tamber.databaseDropTable.call(database, 'planets');
    assert.deepStrictEqual(await tamber.databaseTableNames.call(other), []);
    await assert.rejects(tamber.databaseOpenTable.call(other, 'planets'), /planets/);

    // Blobs are in a table of their own, which goes with it. Without the manifest store, its entries are left.
    const plain = await tamber.databaseNew(uri.replace(/\+ddb|\?.*/g, ''), options);
    const blob = new arrow.Field('map', new arrow.Binary(), true, new Map([['tamber-schema:storage-class', 'blob']]));
    const schema = new arrow.Schema([new arrow.Field('name', new arrow.Utf8(), true), blob]);
    for (const [name, dropping] of [['Earth', database], ['Mars', plain], ['Venus', database]]) {
      const columns = { name: arrow.vectorFromArray([name], new arrow.Utf8()), map: arrow.vectorFromArray([Buffer.from(name)], blob.type) };
      const maps = await createTable(await tamber.databaseNew(uri, options), 'maps', new arrow.Table(schema, columns));
      assert.deepStrictEqual(await search(maps, { _select: ['name'] }), [{ name }]);
      await tamber.databaseDropTable.call(dropping, 'maps');
    }
  });
}

// What every store must do, asked by the C++ tests of the stores.
const program = path.join(__dirname, '../build/check/src/platform/store/platform-store_test');
for (const [kind, start, lengths] of [['S3', startS3, true], ['S3', startS3, false], ['Azure', startAzure, true]]) {
  const name = `${kind} ${lengths ? '' : 'without Content-Length '}does what every store does`;
  test(name, { skip: !fs.existsSync(program) }, async (t) => {
    const { proxy, bucket, key = '' } = await start(t);
    proxy.lengths = lengths;
    const env = { ...process.env, TAMBER_TEST_STORE: kind, TAMBER_TEST_URL: `${proxy.url}${bucket}`, TAMBER_TEST_KEY: key };
    const child = spawn(program, ['--gtest_filter=All/Store.*'], { env });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (data) => (output += data));
    const [code] = await once(child, 'exit');
    assert.strictEqual(code, 0, output);
    // Many objects go with one request where the store has it.
    assert.strictEqual(proxy.seen.some(({ method, url }) => method === 'POST' && url.includes('?delete')), kind === 'S3');
  });
}

// Refused, cut off, delayed or repeated: whatever happens to a request, a row whose promise resolved is there once, and
// one whose promise was rejected at most once.
for (const name of ['s3', 'az', 's3+ddb']) {
  test(`${name}: many writers over a bad network lose and double nothing`, async (t) => {
    const { proxy, manifestStore, options, uri } = await stores[name](t);
    const first = await createTable(await tamber.databaseNew(uri, options), 't', [{ writer: -1, row: 0 }]);
    const { chance, pick } = random(7);
    proxy.plan = ({ headers }) => {
      if (name === 's3' && headers['if-none-match'] && chance(0.2)) return 409;  // "come again"
      return chance(0.08) ? pick([503, 500, 'refuse', 'lose', 'repeat']) : undefined;
    };
    if (manifestStore) manifestStore.plan = proxy.plan;
    const expected = ['-1 0'];
    const perhaps = [];
    await Promise.all(Array.from({ length: 4 }, async (_, writer) => {
      const database = await tamber.databaseNew(uri, options);
      const table = await tamber.databaseOpenTable.call(database, 't');
      for (let row = 0; row < 4; ++row) {
        const added = await addRows(table, [{ writer, row }]).then(() => true, () => false);
        (added ? expected : perhaps).push(`${writer} ${row}`);
      }
    }));
    proxy.plan = () => undefined;
    if (manifestStore) manifestStore.plan = proxy.plan;
    await addRows(first, [{ writer: -1, row: 1 }]);
    const found = (await search(first, { _limit: 1000 })).map(({ writer, row }) => `${writer} ${row}`);
    assert.deepStrictEqual(found.filter((row) => !perhaps.includes(row)).sort(), [...expected, '-1 1'].sort());
    assert.strictEqual(new Set(found).size, found.length);
    assert.ok(perhaps.length < 4, `${perhaps.length} writes failed`);
  });
}

test('a new table whose first answer is lost is there, and not somebody else\'s', async (t) => {
  const { proxy, options, uri } = await startS3(t);
  let lost = 0;
  proxy.plan = ({ method, url }) => (method === 'PUT' && url.includes('_versions/1') && !lost++ ? 'lose' : undefined);
  const table = await createTable(await tamber.databaseNew(uri, options), 't', [{ a: 1 }]);
  assert.ok(lost > 1, 'the request is repeated');
  assert.deepStrictEqual(await search(table), [{ a: 1 }]);
});

// Long work is answered with yes before it is done.
test('an upload whose end fails is ended again', async (t) => {
  const { proxy, options, uri } = await startS3(t);
  let failures = 0;
  proxy.plan = ({ method, url }) =>
    method === 'POST' && url.includes('uploadId') && ++failures < 3 ? '<Error><Code>InternalError</Code></Error>' : undefined;
  const rows = Array.from({ length: 1_000_000 }, (_, a) => ({ a }));
  const table = await createTable(await tamber.databaseNew(uri, options), 't', rows);
  assert.strictEqual(failures, 3);
  assert.strictEqual(await tamber.tableCountRows.call(table, 'a >= 0'), rows.length);
});

// Nothing keeps a writer from publishing the next version of a table that is being dropped, or has been.
for (const name of ['s3', 's3+ddb'])
  for (const [late, rows] of [[false, 1], [true, 1], [true, 0]])
    test(`${name}: a table of ${rows} rows is gone although somebody wrote to it ${late ? 'after' : 'while'} it was dropped`, async (t) => {
      const { proxy, options, uri } = await stores[name](t);
      const database = await tamber.databaseNew(uri, options);
      const table = await createTable(database, 't', arrow.tableFromJSON([{ a: 1 }]).slice(0, rows));
      let arrived, goOn;
      const arrival = new Promise((resolve) => (arrived = resolve));
      const permission = new Promise((resolve) => (goOn = resolve));
      proxy.plan = ({ method, url }) => {
        if (method === 'DELETE' && url.includes('_versions') && !late) setTimeout(goOn, 50);
        return method === 'PUT' && url.includes('_versions/2') ? (arrived(), permission) : undefined;
      };
      const adding = addRows(table, [{ a: 2 }]).then(() => 'added', (error) => error.message);
      await arrival;
      await tamber.databaseDropTable.call(database, 't');
      goOn();
      const added = await adding;
      if (late) assert.match(added, /dropped/);
      await assert.rejects(tamber.databaseOpenTable.call(database, 't'), /'t' was not found/);
      const next = await createTable(database, 't', [{ a: 3 }]);
      assert.deepStrictEqual(await search(next), [{ a: 3 }]);
    });

for (const name of ['s3', 'az', 's3+ddb'])
  test(`${name}: a table that is made while somebody drops its name is whole`, async (t) => {
    const { proxy, options, uri } = await stores[name](t);
    const [one, two] = [await tamber.databaseNew(uri, options), await tamber.databaseNew(uri, options)];
    let dropped;
    proxy.plan = ({ method, url }) =>
      method === 'PUT' && url.includes('_versions/1') && !dropped ? (dropped = tamber.databaseDropTable.call(two, 't')) : undefined;
    assert.deepStrictEqual(await search(await createTable(one, 't', [{ a: 1 }])), [{ a: 1 }]);
    assert.ok(dropped);
  });

// With such a server writers replace each other's versions.
test('a server that passes over If-None-Match is named in a warning', async (t) => {
  const { proxy, options, uri } = await startS3(t);
  const create = async (name) => {
    const program = `const { createTable, tamber } = require(${JSON.stringify(path.join(__dirname, 'support'))});
      tamber.databaseNew(${JSON.stringify(uri)}, ${JSON.stringify(options)})
        .then((database) => createTable(database, '${name}', [{ a: 1 }]))
        .then(() => console.error('made'));`;
    const child = spawn(process.execPath, ['-e', program]);
    let output = '';
    child.stderr.on('data', (data) => (output += data));
    await once(child, 'close');
    return output;
  };
  assert.strictEqual(await create('good'), 'made\n');
  proxy.plan = (request) => void delete request.headers['if-none-match'];
  assert.match(await create('bad'), /ignores If-None-Match.*s3\+ddb:\/\/[^]*made\n$/);
});

test('cleanup ends uploads that nobody will finish', async (t) => {
  const { proxy, options, uri } = await startS3(t);
  const table = await createTable(await tamber.databaseNew(uri, options), 't', [{ a: 1 }]);
  const upload = (id, age) => `<Upload><Key>some/place/t.tamber/data/x.tamber</Key><UploadId>${id}</UploadId>
    <Initiated>${new Date(Date.now() - age * 86_400_000).toISOString()}</Initiated></Upload>`;
  const ended = [];
  proxy.plan = ({ method, url }) => {
    if (method === 'GET' && /[?&]uploads/.test(url))
      return `<ListMultipartUploadsResult>${upload('left', 8)}${upload('running', 6)}</ListMultipartUploadsResult>`;
    return method === 'DELETE' && url.includes('uploadId') ? (ended.push(/uploadId=(\w+)/.exec(url)[1]), '<Done/>') : undefined;
  };
  await tamber.tableCleanupOldVersions.call(table, 0);
  assert.deepStrictEqual(ended, ['left']);
});

// Node.js has its own TLS in the process, whose names ours must not meet.
test('connections are encrypted, to the right server alone', async (t) => {
  const { proxy, options, uri } = await startS3(t, { tls });
  const strict = options.filter(([key]) => key !== 'allow_http');
  await assert.rejects(createTable(await tamber.databaseNew(uri, strict), 't', [{ a: 1 }]), /certificate/i);
  assert.ok(proxy.connections < 4, 'no further attempt makes it trusted');
  const trusting = await tamber.databaseNew(uri, [...strict, ['proxy_ca_certificate', tls.cert]]);
  const table = await createTable(trusting, 't', Array.from({ length: 100_000 }, (_, a) => ({ a })));
  await Promise.all(Array.from({ length: 20 }, async (_, i) => {
    assert.strictEqual((await search(table, { _filter: `a >= ${i} AND a < 50000`, _limit: 1e6 })).length, 50_000 - i);
  }));
});

test('a program may open its bucket anew for each request', async (t) => {
  const { options, uri } = await startS3(t);
  await createTable(await tamber.databaseNew(uri, options), 't', [{ id: 1 }]);
  const files = () => fs.readdirSync('/proc/self/fd').length, before = files();
  for (let i = 0; i < 50; ++i) {
    const table = await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 't');
    assert.strictEqual(await tamber.tableCountRows.call(table), 1);
  }
  assert.ok(files() < before + 50, `${files() - before} more files are open`);
});

test('each of many servers keeps its connection', async (t) => {
  const servers = [];
  for (let i = 0; i < 6; ++i) {
    const { proxy, options, uri } = await startS3(t);
    servers.push({ proxy, table: await createTable(await tamber.databaseNew(uri, options, 0), 't', [{ id: 1 }]) });
  }
  const connections = () => servers.reduce((sum, { proxy }) => sum + proxy.connections, 0), before = connections();
  for (let i = 0; i < 5; ++i) for (const { table } of servers) await tamber.tableCountRows.call(table);
  assert.strictEqual(connections(), before);
});

test('each of many handles with a certificate keeps its connection', async (t) => {
  const { proxy, options, uri } = await startS3(t, { tls });
  const trusting = [...options, ['proxy_ca_certificate', tls.cert]];
  await createTable(await tamber.databaseNew(uri, trusting), 't', [{ id: 1 }]);
  const tables = [];
  for (let i = 0; i < 6; ++i) tables.push(await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, trusting, 0), 't'));
  const before = proxy.connections;
  for (let i = 0; i < 5; ++i) for (const table of tables) await tamber.tableCountRows.call(table);
  assert.strictEqual(proxy.connections, before);
});

test('few requests follow each other', async (t) => {
  const { proxy, options, uri } = await startS3(t);
  const vector = new arrow.FixedSizeList(64, new arrow.Field('item', new arrow.Float32(), true));
  const rows = (count) => {
    const numbers = Float32Array.from({ length: count * 64 }, (_, i) => i / 64);
    const child = arrow.makeData({ type: new arrow.Float32(), length: numbers.length, data: numbers });
    const id = arrow.vectorFromArray(Int32Array.from({ length: count }, (_, i) => i));
    return new arrow.Table({ id, vector: arrow.makeVector(arrow.makeData({ type: vector, length: count, child })) });
  };
  await createTable(await tamber.databaseNew(uri, options), 't', rows(30_000));
  proxy.delay = 100;  // long enough for a busy machine to begin what runs side by side
  proxy.roundTrips();
  const table = await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 't');
  assert.strictEqual((await search(table, { _limit: 1, _select: ['id'] })).length, 1);
  assert.ok(proxy.seen.length > 2);
  const opened = proxy.roundTrips();
  assert.ok(opened <= 5, `opening and a first answer took ${opened}`);
  const [nearest] = await search(table, { _queryVector: Array.from({ length: 64 }, (_, i) => 5 + i / 64), _limit: 1 });
  assert.strictEqual(nearest.id, 5);
  const searched = proxy.roundTrips();
  assert.ok(searched <= 4, `a search took ${searched}`);
  // Who was held up looks once more whether the table is there.
  let added = Infinity;
  for (let i = 0; i < 2; ++i) {
    await addRows(table, rows(1));
    added = Math.min(added, proxy.roundTrips());
  }
  assert.ok(added <= 4, `adding a row took ${added}`);

  // Partitions of an index are read side by side.
  proxy.delay = 0;
  await tamber.tableCreateVectorIndex.call(table, { num_partitions: 40, num_sub_vectors: 4 });
  proxy.delay = 300;
  const other = await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 't');
  proxy.roundTrips();
  proxy.most = 0;
  await search(other, { _queryVector: Array.from({ length: 64 }, (_, i) => 5 + i / 64), _limit: 1, _nprobes: 40 });
  assert.ok(proxy.most > 20, `${proxy.most} partitions at once`);
  const ranked = proxy.roundTrips();
  assert.ok(ranked <= 9, `the first search by an index took ${ranked}`);

  // So are the fragments that get a new column.
  proxy.delay = 0;
  for (let i = 0; i < 10; ++i) await addRows(table, rows(1));
  proxy.delay = 100;
  proxy.roundTrips();
  await tamber.tableAddColumns.call(table, [{ name: 'twice', valueSql: 'id * 2' }]);
  const filled = proxy.roundTrips();
  assert.ok(filled <= 12, `adding a column to 13 fragments took ${filled}`);
  assert.deepStrictEqual((await search(table, { _filter: 'id = 7', _select: ['twice'] })).map((row) => row.twice), [14]);

  proxy.delay = 0;
  await tamber.tableDelete.call(table, 'id = 7');
  const last = await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 't');
  proxy.seen.length = 0;
  assert.deepStrictEqual(await search(last, { _filter: 'id = 7', _select: ['id'] }), []);
  assert.strictEqual(proxy.seen.filter(({ url }) => url.includes('/_deletions/')).length, 1, 'a small object takes one request');
});

test('a write reads nothing that its program knows', async (t) => {
  const { proxy, options, uri } = await startS3(t);
  const rows = Array.from({ length: 10 }, (_, a) => ({ a }));
  const table = await createTable(await tamber.databaseNew(uri, options, 0), 't', rows);
  await tamber.tableDelete.call(table, 'a = 1');
  proxy.seen.length = 0;
  await tamber.tableDelete.call(table, 'a = 2');
  const read = proxy.seen.filter(({ method }) => method === 'GET' || method === 'HEAD').map(({ url }) => url);
  assert.deepStrictEqual(read.filter((url) => url.includes('/_deletions/')), [], 'the rows that it deleted before');
  assert.strictEqual(read.filter((url) => url.includes('list-type')).length, 2, 'one look before the write, one before the commit');
  assert.strictEqual(await tamber.tableCountRows.call(table), 8);
});

test('each small file is fetched once', async (t) => {
  const { proxy, options, uri } = await startS3(t);
  const row = (id) => ({ id, word: `word ${id}` });
  const table = await createTable(await tamber.databaseNew(uri, options), 't', [row(0)]);
  for (let id = 1; id < 100; ++id) await addRows(table, [row(id)]);
  const check = async (query, found, files) => {
    proxy.seen.length = 0;
    assert.strictEqual((await search(table, query)).length, found);
    assert.strictEqual(proxy.seen.filter(({ url }) => url.includes('/data/')).length, files);
  };
  proxy.delay = 100;
  proxy.most = 0;
  await check({ _filter: 'id >= 0', _select: ['id'] }, 100, 100);
  assert.ok(proxy.most > 20, `${proxy.most} files at once`);
  await check({ _filter: "word = 'word 7'" }, 1, 0);
  await addRows(table, [row(100)]);
  await check({}, 101, 1);
});

test('small files with long texts are not fetched one after the other', async (t) => {
  const { proxy, options, uri } = await startS3(t);
  // Small in a file, but not in memory.
  const rows = (i) => Array.from({ length: 100 }, (_, row) => ({ id: i * 100 + row, text: 'x'.repeat(5000) }));
  const table = await createTable(await tamber.databaseNew(uri, options), 't', rows(0));
  for (let i = 1; i < 30; ++i) await addRows(table, rows(i));
  const opened = await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 't');
  proxy.delay = 100;
  proxy.roundTrips();
  for (let i = 0; i < 2; ++i) {
    assert.strictEqual((await search(opened, { _filter: 'id = 777' })).length, 1);
    const trips = proxy.roundTrips();
    assert.ok(trips <= 6, `search ${i} took ${trips}`);
  }
});

test('half an answer is asked for again, and answers without an end are given up', async (t) => {
  const { proxy, manifestStore, options, uri } = await startManifestStore(t);
  const database = await tamber.databaseNew(uri, options);
  const rows = Array.from({ length: 100_000 }, (_, a) => ({ a }));
  const table = await createTable(database, 't', rows);
  let halves = 0;
  proxy.plan = ({ headers }) => (headers.range && ++halves < 3 ? 'halve' : undefined);
  const opened = await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 't');
  assert.strictEqual((await search(opened, { _filter: 'a >= 0', _limit: 1e6 })).length, rows.length);
  assert.ok(halves >= 3);

  // Small objects, whose size is not known before.
  const halved = new Set();
  let adding;
  proxy.plan = ({ method, url }) => {
    if (method === 'PUT' && url.includes('/_transactions/') && !adding)
      return (adding = tamber.databaseOpenTable.call(database, 't').then((other) => addRows(other, [{ a: -1 }])));
    return method === 'GET' && /_(deletions|transactions)\//.test(url) && !halved.has(url) ? (halved.add(url), 'halve') : undefined;
  };
  await tamber.tableDelete.call(opened, 'a = 1');
  const again = await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 't');
  assert.strictEqual((await search(again, { _filter: 'a < 3', _limit: 9 })).length, 3);
  assert.strictEqual(halved.size, 2, `${[...halved]}`);

  // Pages that refer to each other.
  let pages = 0;
  proxy.plan = ({ url }) => url.includes('list-type')
    ? `<ListBucketResult><IsTruncated>true</IsTruncated><NextContinuationToken>${pages++ % 3}</NextContinuationToken></ListBucketResult>`
    : undefined;
  await assert.rejects(tamber.databaseTableNames.call(database), /goes on where it was before/);
  proxy.plan = () => undefined;
  manifestStore.plan = () => '{"Items":[],"LastEvaluatedKey":{"base_uri":{"S":"x"}}}';
  await assert.rejects(tamber.databaseDropTable.call(database, 't'), /goes on where it was before/);

  manifestStore.plan = () => '{"Items":[{"version":{"N":"1.5"},"path":{"S":"x"}}]}';
  await assert.rejects(tamber.databaseOpenTable.call(database, 't'), /returned 1\.5, error: invalid digit found in string/);
  manifestStore.plan = () => ({ status: 400, body: '{"__type":"x#ThrottlingException"}' });
  const impatient = await tamber.databaseNew(uri, [...options, ['client_max_retries', '30'], ['client_retry_timeout', '1']]);
  manifestStore.seen.length = 0;
  await assert.rejects(tamber.databaseOpenTable.call(impatient, 't'), /400 ThrottlingException/);
  assert.ok(manifestStore.seen.length < 10);
  manifestStore.plan = () => undefined;
  assert.strictEqual(await tamber.tableCountRows.call(table), rows.length);
});

test('failures of a store are clear, come in time, and hold up no other store', async (t) => {
  const { proxy, options, uri } = await startS3(t);
  const table = await createTable(await tamber.databaseNew(uri, options), 't', [{ a: 1 }]);

  const secrets = { aws_access_key_id: 'stranger', aws_secret_access_key: 'hunter2' };
  const wrong = options.map(([key, value]) => [key, secrets[key] ?? value]);
  const stranger = await tamber.databaseNew(uri, wrong);
  await assert.rejects(tamber.databaseOpenTable.call(stranger, 't'), (error) => {
    assert.match(error.message, /was denied: the store answered 403 InvalidAccessKeyId/);
    assert.ok(!error.message.includes('hunter2'));
    return true;
  });
  await assert.rejects(tamber.databaseNew(uri, options.filter(([key]) => key !== 'allow_http')), /allow_http/);
  // Half a listing must not pass for a whole one, which would hide versions and tables.
  let cut = false;
  proxy.plan = ({ url }) =>
    url.includes('list-type') && !cut ? ((cut = true), '<ListBucketResult><IsTruncated>false</IsTruncated>') : undefined;
  const again = await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), 't');
  assert.ok(cut);
  assert.strictEqual(await tamber.tableCountRows.call(again), 1);
  const proxied = await tamber.databaseNew(uri, [...options, ['client_max_retries', '1'], ['proxy_url', 'ftp://me:hunter2@127.0.0.1:1']]);
  await assert.rejects(tamber.databaseOpenTable.call(proxied, 't'), ({ message }) => !message.includes('hunter2'));
  const change = (name, to) => options.map(([key, value]) => [key, key === name ? to : value]);
  for (const place of ['127.0.0.1:9000', 'localhost:9000'])
    await assert.rejects(tamber.databaseNew(uri, change('aws_endpoint', place)), ({ message }) =>
      message.includes(`endpoint ${place} must begin with https:`));
  // There the region would be a part of the host that gets the credentials.
  await assert.rejects(tamber.databaseNew(uri, change('aws_endpoint', '')), /aws_region may have only/);
  for (const secret of ['s3://me:hunter2@bucket/x#y', 'file://me:hunter2@elsewhere/x', 's3://me:hunter2@?x=hunter2'])
    await assert.rejects(tamber.databaseNew(secret, options), ({ message }) => !message.includes('hunter2'));
  const nowhere = await tamber.databaseNew('s3://nowhere/x', options);
  await assert.rejects(createTable(nowhere, 't', [{ a: 1 }]), /NoSuchBucket/);

  // A hundred calls wait for a store that doesn't answer. Tables elsewhere don't.
  const within = (timeout) => tamber.databaseNew(uri, [...options, ['client_max_retries', '1'], ['timeout', timeout]]);
  const [patient, impatient] = [await within('50s'), await within('1s')];
  proxy.delay = 120_000;
  let settled = 0;
  for (let i = 0; i < 100; ++i) tamber.databaseOpenTable.call(patient, 't').catch(() => {}).finally(() => ++settled);
  const near = await createTable(await tamber.databaseNew('memory:///', []), 'near', [{ a: 1 }]);
  assert.strictEqual(await tamber.tableCountRows.call(near), 1);
  assert.strictEqual(settled, 0);
  await assert.rejects(tamber.databaseOpenTable.call(impatient, 't'), /no answer|Timeout/i);
  proxy.delay = 0;
  assert.strictEqual(await tamber.tableCountRows.call(table), 1);
});

// On disks, the system's page cache does this.
test('a server fetches the vectors of a table in a bucket once', async (t) => {
  const { proxy, options, uri } = await startS3(t);
  const database = await tamber.databaseNew(uri, options);
  for (const count of [1_000, 20_000]) {  // fetched as a whole, and in parts
    const dimension = 128, values = Float32Array.from({ length: count * dimension }, () => Math.random());
    const vectors = arrow.makeData({
      type: new arrow.FixedSizeList(dimension, new arrow.Field('item', new arrow.Float32())), length: count,
      child: arrow.makeData({ type: new arrow.Float32(), data: values }),
    });
    const rows = new arrow.Table({ vector: new arrow.Vector([vectors]) });
    const made = await createTable(database, `v${count}`, rows);
    for (let i = 0; i < 30; ++i) await addRows(made, rows.slice(0, 1));  // small files beside a large one
    const table = await tamber.databaseOpenTable.call(await tamber.databaseNew(uri, options), `v${count}`);
    const query = { _queryVector: Array.from(values.subarray(0, dimension)), _nprobes: 1, _select: ['vector'] };
    const [first] = await search(table, query);
    proxy.seen.length = 0;
    const [again] = await search(table, query);
    assert.deepStrictEqual([again._distance, first._distance, proxy.seen.length], [0, 0, 0]);
  }
});
