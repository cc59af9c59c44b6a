import home from '../home/i18n/es.json';
import platform from '../platform/i18n/es.json';
import registration from '../registration/i18n/es.json';
import search from '../search/i18n/es.json';
import session from '../session/i18n/es.json';
import shared from '../shared/i18n/es.json';
import sideMenu from '../side-menu/i18n/es.json';
import signUp from '../sign-up/i18n/es.json';
import website from '../website/i18n/es.json';

/** The texts of the first pages that a visitor sees before signing in. */
export default [home, platform, registration, search, session, shared, sideMenu, signUp, website];
