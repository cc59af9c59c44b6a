import { type BrowserContext, expect, type Page } from '@playwright/test';
import type { World } from '../apps/server/src/world';

/** Signs a person in on all pages of a context, as if they had chosen to be remembered. */
export async function rememberLogin(context: BrowserContext, world: World, name: string, club = '') {
  const { userAccountId } = world.personNamed(name);
  const details = {
    userAccountId,
    userHash: world.createCredential(userAccountId),
    lastClubCode: club || (world.clubsOf(userAccountId)[0]?.club ?? ''),
    noPushTokens: true,
  };
  return context.addInitScript((storedValues) => {
    if (!location.protocol.startsWith('http')) return;
    // Windows that show a PDF have no session storage.
    const session = window.sessionStorage as Storage | null;
    // Only sign in when the test begins. Otherwise, a person who logs out would be signed in again.
    if (!session || session.getItem('journey')) return;
    session.setItem('journey', 'started');
    for (const [key, value] of Object.entries(storedValues)) {
      localStorage.setItem(`brivel.${key}`, String(value));
    }
  }, details);
}

/** Requests a login code by email, and waits for the field for the code. */
export async function requestLoginCode(page: Page, email: string, remember = true) {
  await page.goto('/welcome');
  await page.getByRole('button', { name: 'Log in' }).first().click();
  await page.getByLabel('Email').fill(email);
  if (!remember) {
    await page.getByRole('checkbox').click();
  }
  await page.getByRole('button', { name: 'Log in with email' }).click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await expect(page.getByLabel('Character 1')).toBeFocused();
}

/** Returns the path of the login link in the last email to this address. */
export function lastLoginLink({ world }: { world: World }, email: string): string {
  const [link = 'no link'] = /\/welcome\/login\/otc\/\S+/.exec(lastLetterText(world, email)) ?? [];
  return link;
}

/** Returns the login code in the last email to this address. */
export function lastLoginCode({ world }: { world: World }, email: string): string {
  const [code = 'no code'] = /\d{5,8}/.exec(lastLetterText(world, email)) ?? [];
  return code;
}

function lastLetterText(world: World, email: string): string {
  const lettersToEmail = world.outbox.letters.filter(({ to }) => to === email);
  return lettersToEmail.at(-1)?.text ?? '';
}
