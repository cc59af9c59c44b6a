/** The texts of home. When `tools/bundle.js` builds the app, it removes all texts that the code of home doesn't use. */
export { default } from './en';
