'use strict';

const tamber = require('..');

console.log(`The addon is loaded; it has ${Object.keys(tamber).length} functions so far.`);
