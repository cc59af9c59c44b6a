import home from '../home/i18n/en.json';
import platform from '../platform/i18n/en.json';
import registration from '../registration/i18n/en.json';
import search from '../search/i18n/en.json';
import session from '../session/i18n/en.json';
import shared from '../shared/i18n/en.json';
import sideMenu from '../side-menu/i18n/en.json';
import signUp from '../sign-up/i18n/en.json';
import website from '../website/i18n/en.json';

/** The texts of the first pages that a visitor sees before signing in. */
export default [home, platform, registration, search, session, shared, sideMenu, signUp, website];
