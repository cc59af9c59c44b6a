// Loaded before `ng build`, to keep object spread such as `{ ...record }` in the output. Angular would replace it with
// calls of a function, which takes browsers ten times as long.
const { dirname, join } = require('node:path');

const build = dirname(require.resolve('@angular/build/package.json'));
const utils = require(join(build, 'src/tools/esbuild/utils.js'));
const { getFeatureSupport } = utils;

utils.getFeatureSupport = (...args) => ({ ...getFeatureSupport(...args), 'object-rest-spread': true });
