// Loaded before `ng build`, which writes `{ ...record }` as calls that copy a record field by field: once that was
// quicker, by now it takes browsers ten times as long. The app copies records wherever it changes one.
const { dirname, join } = require('node:path');

const build = dirname(require.resolve('@angular/build/package.json'));
const utils = require(join(build, 'src/tools/esbuild/utils.js'));
const { getFeatureSupport } = utils;

utils.getFeatureSupport = (...args) => ({ ...getFeatureSupport(...args), 'object-rest-spread': true });
