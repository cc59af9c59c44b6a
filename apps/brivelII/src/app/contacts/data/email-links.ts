import { fullName, hasRefusedToBeNamed } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/** The member with a certain email address. */
export type EmailOwner = Pick<Contact, 'userAccountId' | 'firstName' | 'lastName'> & {
  address?: Pick<NonNullable<Contact['address']>, 'publicationConsent'> | null;
};
/** Finds the members with these email addresses. The keys of the result are the addresses in lower case. */
type FindEmailOwners = (emails: string[]) => Promise<Map<string, EmailOwner>>;

/** Returns the text of a link that writes to a member. The name is missing if the member doesn't want to be named. */
export type GetLinkText = (name?: string) => string;
const englishLinkText: GetLinkText = (name) => (name ? `Message ${name}` : 'Write a message');

const localPartCharacters = "[\\p{L}0-9!#$%&'*+/=?^_`{|}~-]+";
const domainPattern = '(?:[\\p{L}0-9](?:[\\p{L}0-9-]{0,61}[\\p{L}0-9])?\\.)+\\p{L}{2,63}';
const emailPattern = new RegExp(
  `(?:^"[^"]+"|${localPartCharacters}(?:\\.${localPartCharacters})*)@${domainPattern}`,
  'gu',
);

/**
 * Turns email addresses in a club's text into links. A member's address is replaced with "Message Ann Lee", so that it
 * is never published.
 */
export async function linkEmails(
  html: string,
  findOwners: FindEmailOwners,
  encryptId: (userAccountId: number) => Promise<string>,
): Promise<string> {
  // A parsed document runs no scripts and loads no pictures.
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const hasEmails = await linkEmailsIn(body, findOwners, encryptId);
  return hasEmails ? body.innerHTML : html;
}

/**
 * Turns email addresses in a displayed page into links, and hides those of members. Returns false if there are none.
 */
export async function linkEmailsIn(
  page: Element,
  findOwners: FindEmailOwners,
  encryptId: (userAccountId: number) => Promise<string>,
  getLinkText = englishLinkText,
): Promise<boolean> {
  const emailLinks = collectEmailLinks(page);
  if (!emailLinks.length) return false;

  const emails = new Set(emailLinks.map(({ email }) => email));
  const owners = await findOwners([...emails]);
  for (const { link, email } of emailLinks) {
    const owner = owners.get(email);
    if (owner) {
      const name = hasRefusedToBeNamed(owner) ? undefined : fullName(owner);
      link.textContent = getLinkText(name);
      link.className = 'antiSpamEmail';
      link.setAttribute('href', '#');
      link.setAttribute('targetId', await encryptId(owner.userAccountId));
      if (name) {
        link.setAttribute('recipient', name);
      }
    } else {
      link.setAttribute('href', `mailto:${email}`);
    }
  }
  return true;
}

/** Removes members' email addresses from published texts that can't contain links. Other addresses stay. */
export async function removeMemberEmails(
  texts: readonly string[],
  findOwners: FindEmailOwners,
): Promise<string[]> {
  const emails = texts.flatMap((text) => text.match(emailPattern) ?? []).map((email) => email.toLowerCase());
  if (!emails.length) return [...texts];

  const owners = await findOwners([...new Set(emails)]);
  const removeIfMember = (email: string) => (owners.has(email.toLowerCase()) ? '' : email);
  return texts.map((text) => {
    const remainingText = text.replace(emailPattern, removeIfMember);
    if (remainingText === text) return text;
    const withoutDoubleSpaces = remainingText.replace(/ {2,}/g, ' ');
    return withoutDoubleSpaces.trim();
  });
}

interface EmailLink {
  link: Element;
  email: string;
}

/** Finds the links to email addresses, and turns all other addresses into links. */
function collectEmailLinks(parent: Element): EmailLink[] {
  return [...parent.childNodes].flatMap((child) => {
    if (child instanceof Text) return linkEmailsInText(child);
    if (!(child instanceof Element)) return [];
    if (child.localName !== 'a') return collectEmailLinks(child);

    const email = emailInLink(child);
    if (!email) return [];
    child.removeAttribute('rel');
    return [{ link: child, email: email.toLowerCase() }];
  });
}

function emailInLink(link: Element): string | undefined {
  const target = link.getAttribute('href') ?? '';
  if (!target.includes('mailto:')) return undefined;
  return decodeMailtoAddress(target).match(emailPattern)?.[0];
}

/** Turns each email address in a text into a link. */
function linkEmailsInText(text: Text): EmailLink[] {
  const links: EmailLink[] = [];
  let remainingText = text;
  for (const email of text.data.match(emailPattern) ?? []) {
    const emailText = remainingText.splitText(remainingText.data.indexOf(email));
    remainingText = emailText.splitText(email.length);
    const link = text.ownerDocument.createElement('a');
    emailText.replaceWith(link);
    link.append(emailText);
    links.push({ link, email: email.toLowerCase() });
  }
  return links;
}

function decodeMailtoAddress(target: string): string {
  const email = target.slice(target.indexOf('mailto:') + 'mailto:'.length);
  try {
    return decodeURIComponent(email);
  } catch {
    return email;
  }
}
