import { parseRegistrationLink } from '@common/registration-link';

const key = 'registrationLink';
const isForm = location.pathname.endsWith('/registrationForm/membership');
/** Phones drop the page while somebody looks up a number: the window then opens the link again. */
const { pathname, search } = new URL((isForm && sessionStorage.getItem(key)) || location.href, location.href);

/** The address gives it away at once, before the history, a log or another service can note it. */
export const registrationLink = parseRegistrationLink(pathname);
if (registrationLink) {
  sessionStorage.setItem(key, pathname + search);
  const end = pathname.indexOf('/reg/') + '/reg'.length;
  history.replaceState(null, '', pathname.slice(0, end) + search);
}

/** The form was left. */
export const forgetRegistrationLink = (): void => sessionStorage.removeItem(key);
