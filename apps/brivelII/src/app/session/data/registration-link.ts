import { parseRegistrationLink } from '@common/registration-link';

const linkKey = 'registrationLink';
const isRegistrationForm = location.pathname.endsWith('/registrationForm/membership');
/**
 * If the page shows the form, the stored link is used. A phone may close the page while the person looks something up
 * in another app, and then the form has to open again.
 */
const storedLink = isRegistrationForm ? sessionStorage.getItem(linkKey) : null;
const { pathname, search } = new URL(storedLink || location.href, location.href);

/**
 * The link to a registration form, if there is one. It is removed from the address at once, so that its credential
 * doesn't get into the history, a log or another service.
 */
export const registrationLink = parseRegistrationLink(pathname);
if (registrationLink) {
  sessionStorage.setItem(linkKey, pathname + search);
  const end = pathname.indexOf('/reg/') + '/reg'.length;
  history.replaceState(null, '', pathname.slice(0, end) + search);
}

/** Deletes the stored link when the person leaves the form. */
export const deleteStoredRegistrationLink = (): void => sessionStorage.removeItem(linkKey);
