/** The build for production leaves only what the code of home names: see tools/bundle.js. */
export { default } from './en';
