'use strict';

const assert = require('node:assert');
const { spawn } = require('node:child_process');
const { once } = require('node:events');
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const { startAzure, startGoogle, startReferee, startS3 } = require('./servers.js');
const { addRows, createTable, search, tamber } = require('./support.js');

const stores = { s3: startS3, az: startAzure, gs: startGoogle, 's3+ddb': startReferee };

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
  });
}

// What every store must do, asked by the C++ tests of the stores.
const program = path.join(__dirname, '../build/check/src/platform/store/platform-store_test');
for (const [kind, start] of Object.entries({ S3: startS3, Azure: startAzure })) {
  test(`${kind} does what every store does`, { skip: !fs.existsSync(program) }, async (t) => {
    const { proxy, bucket, key = '' } = await start(t);
    const env = { ...process.env, TAMBER_TEST_STORE: kind, TAMBER_TEST_URL: `${proxy.url}${bucket}`, TAMBER_TEST_KEY: key };
    const child = spawn(program, ['--gtest_filter=All/Store.*'], { env });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (data) => (output += data));
    const [code] = await once(child, 'exit');
    assert.strictEqual(code, 0, output);
  });
}
