import { parseRegistrationLink } from '@common/registration-link';

const linkKey = 'registrationLink';
const isRegistrationForm = location.pathname.endsWith('/registrationForm/membership');
/**
 * A phone may close the page while the person looks something up in another app. The link is stored, so that the form
 * can open again.
 */
const { pathname, search } = new URL(
  (isRegistrationForm && sessionStorage.getItem(linkKey)) || location.href,
  location.href,
);

/**
 * The link is removed from the address at once, so that its credential doesn't get into the history, a log or another
 * service.
 */
export const registrationLink = parseRegistrationLink(pathname);
if (registrationLink) {
  sessionStorage.setItem(linkKey, pathname + search);
  const end = pathname.indexOf('/reg/') + '/reg'.length;
  history.replaceState(null, '', pathname.slice(0, end) + search);
}

/** Deletes the stored link when the person leaves the form. */
export const deleteStoredRegistrationLink = (): void => sessionStorage.removeItem(linkKey);
