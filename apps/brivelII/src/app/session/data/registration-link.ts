import { readRegistrationLink } from '@common/registration-link';

/** The address gives it away at once, before the history, a log or another service can note it. */
export const registrationLink = readRegistrationLink(location.pathname);
if (registrationLink) {
  const end = location.pathname.indexOf('/reg/') + '/reg'.length;
  history.replaceState(null, '', location.pathname.slice(0, end) + location.search);
}
