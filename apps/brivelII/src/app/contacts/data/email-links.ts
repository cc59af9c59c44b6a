import { fullName, hasRefusedToBeNamed } from '@common/members';
import type { Contact } from '@common/wire/contacts';

/** The member with a certain email address. */
export type Addressee = Pick<Contact, 'userAccountId' | 'firstName' | 'lastName'> & {
  address?: Pick<NonNullable<Contact['address']>, 'publicationConsent'> | null;
};
type LookUp = (emails: string[]) => Promise<Map<string, Addressee>>;

/** Returns the text of a link that writes to a member. The name is missing if the member doesn't want to be named. */
export type MessageWords = (name?: string) => string;
const inEnglish: MessageWords = (name) => (name ? `Message ${name}` : 'Write a message');

const sign = "[\\p{L}0-9!#$%&'*+/=?^_`{|}~-]+";
const domain = '(?:[\\p{L}0-9](?:[\\p{L}0-9-]{0,61}[\\p{L}0-9])?\\.)+\\p{L}{2,63}';
const address = new RegExp(`(?:^"[^"]+"|${sign}(?:\\.${sign})*)@${domain}`, 'gu');

/**
 * Turns the email addresses in a club's text into links. Those of members become "Message Ann Lee", so that their
 * addresses are never published. `hide` returns an encrypted id for the member.
 */
export async function linkEmails(
  html: string,
  lookUp: LookUp,
  hide: (userAccountId: number) => Promise<string>,
): Promise<string> {
  // A parsed document runs no scripts and loads no pictures.
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return (await linkEmailsIn(body, lookUp, hide)) ? body.innerHTML : html;
}

/** Does the same in a page that is already displayed. Returns false if it contains no email address. */
export async function linkEmailsIn(
  page: Element,
  lookUp: LookUp,
  hide: (userAccountId: number) => Promise<string>,
  words = inEnglish,
): Promise<boolean> {
  const links = collect(page);
  if (!links.length) return false;
  const members = await lookUp([...new Set(links.map(({ email }) => email))]);
  for (const { link, email } of links) {
    const member = members.get(email);
    if (member) {
      const name = hasRefusedToBeNamed(member) ? undefined : fullName(member);
      link.textContent = words(name);
      link.className = 'antiSpamEmail';
      link.setAttribute('href', '#');
      link.setAttribute('targetId', await hide(member.userAccountId));
      if (name) {
        link.setAttribute('recipient', name);
      }
    } else {
      link.setAttribute('href', `mailto:${email}`);
    }
  }
  return true;
}

/** Removes members' addresses from published texts that can't contain links. Other addresses stay. */
export async function leaveOutEmails(texts: readonly string[], lookUp: LookUp): Promise<string[]> {
  const found = texts.flatMap((text) => text.match(address) ?? []).map((email) => email.toLowerCase());
  if (!found.length) return [...texts];
  const members = await lookUp([...new Set(found)]);
  const isMember = (email: string) => members.has(email.toLowerCase());
  return texts.map((text) => {
    const left = text.replace(address, (email) => (isMember(email) ? '' : email));
    return left === text ? text : left.replace(/ {2,}/g, ' ').trim();
  });
}

interface EmailLink {
  link: Element;
  email: string;
}

function collect(parent: Element): EmailLink[] {
  return [...parent.childNodes].flatMap((child) => {
    if (child instanceof Text) return splitOut(child);
    if (!(child instanceof Element)) return [];
    if (child.localName !== 'a') return collect(child);

    const target = child.getAttribute('href') ?? '';
    const [email] = (target.includes('mailto:') && decode(target).match(address)) || [];
    if (!email) return [];

    child.removeAttribute('rel');
    return [{ link: child, email: email.toLowerCase() }];
  });
}

/** Turns each email address in a text into a link of its own. */
function splitOut(text: Text): EmailLink[] {
  const links: EmailLink[] = [];
  let rest = text;
  for (const email of text.data.match(address) ?? []) {
    const found = rest.splitText(rest.data.indexOf(email));
    rest = found.splitText(email.length);
    const link = text.ownerDocument.createElement('a');
    found.replaceWith(link);
    link.append(found);
    links.push({ link, email: email.toLowerCase() });
  }
  return links;
}

function decode(target: string): string {
  const email = target.slice(target.indexOf('mailto:') + 'mailto:'.length);
  try {
    return decodeURIComponent(email);
  } catch {
    return email;
  }
}
