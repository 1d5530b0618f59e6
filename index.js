'use strict';

module.exports = require('./build/release/tamber.node');
