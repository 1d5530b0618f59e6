'use strict';

// A paint shop puts its colours into a table and finds them again: by price, by name, and by what they look like.

const { mkdtempSync, rmSync } = require('node:fs');
const { tmpdir } = require('node:os');
const { join } = require('node:path');
const arrow = require('apache-arrow');
const tamber = require('..');  // in your project: 'tamber'

// Tables take and give Apache Arrow, so that every column keeps its type. A vector is a list of fixed size.
const rows = require('./rows.cjs')(arrow, {
  name: new arrow.Utf8(),
  colour: new arrow.FixedSizeList(3, new arrow.Field('item', new arrow.Float32())),
  price: new arrow.Float64(),
  tins: new arrow.Int32(),
}, 'name');

async function show(title, table, query) {
  const found = arrow.tableFromIPC(await tamber.tableSearch.call(table, { _prefilter: true, _nprobes: 20, ...query }, false));
  console.log(`\n${title}`);
  for (const { name, colour, price, tins, _distance: distance } of found) {
    const [red, green, blue] = colour;
    const swatch = process.stdout.isTTY ? `\x1b[48;2;${red};${green};${blue}m    \x1b[0m ` : '';
    const away = distance === undefined ? '' : `   ${Math.round(Math.sqrt(distance))} away`;
    console.log(`  ${swatch}${name.padEnd(16)} ${price.toFixed(2).padStart(6)}   ${`${tins}`.padStart(2)} tins${away}`);
  }
}

async function main(directory) {
  const shop = await tamber.databaseNew(directory, [], 0);  // 0: see at once what others write
  const paints = await tamber.tableCreate.call(shop, 'paints', rows([
    { name: 'Brick red', colour: [178, 60, 50], price: 18.5, tins: 4 },
    { name: 'Sea green', colour: [46, 139, 87], price: 21, tins: 12 },
    { name: 'Night blue', colour: [25, 25, 90], price: 24, tins: 3 },
    { name: 'Sky blue', colour: [130, 200, 235], price: 16, tins: 9 },
    { name: 'Sunflower', colour: [250, 200, 40], price: 19, tins: 0 },
  ]), 'create');
  await tamber.tableAdd.call(paints, rows([
    { name: 'Coral', colour: [250, 125, 80], price: 22.5, tins: 7 },
    { name: 'Tomato', colour: [235, 85, 60], price: 17, tins: 0 },
    { name: 'Chalk', colour: [245, 245, 240], price: 12, tins: 30 },
  ]), 'append');
  console.log(`${await tamber.tableCountRows.call(paints)} paints in ${directory}`);

  await show("price < 20 AND name LIKE '%blue%'", paints, { _filter: "price < 20 AND name LIKE '%blue%'" });

  const sunset = [240, 95, 65];
  await show('Nearest to a sunset', paints, { _queryVector: sunset, _limit: 3 });
  await show('Nearest to a sunset, and in stock', paints, { _queryVector: sunset, _limit: 3, _filter: 'tins > 0' });

  await tamber.tableUpdate.call(paints, 'tins = 0', { tins: '10', price: 'price * 1.1' });
  await tamber.tableDelete.call(paints, "name = 'Chalk'");
  await show('After a delivery, without Chalk', paints);
}

// Only for this run: it is removed at the end, with all that is in it.
const directory = mkdtempSync(join(tmpdir(), 'paint-shop-'));
main(directory).finally(() => rmSync(directory, { recursive: true }));
