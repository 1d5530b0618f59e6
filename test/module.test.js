'use strict';

const assert = require('node:assert/strict');
const test = require('node:test');

test('the project root gives the addon', () => {
  assert.equal(typeof require('..'), 'object');
});
