import type { Sponsor } from '@common/wire/website';
import { expect, it } from 'vitest';
import { mailFoot } from './mail-foot';

it('shows the sponsors marked for mails, whatever they are called, and links only to pages of the web', () => {
  const sponsor = (sponsorName: string, targetPage: string, includeInEmail = true) =>
    ({ sponsorName, sponsorImage: '', targetPage, externalDestination: true, includeInEmail }) as Sponsor;
  const sponsors = [
    sponsor('Heron <b>&</b> Sons', 'https://heron.example/'),
    sponsor('Trap', 'javascript:alert(1)'),
    sponsor('Quiet', 'https://quiet.example/', false),
  ];
  const box = document.createElement('div');
  box.innerHTML = mailFoot(sponsors);
  expect(box.textContent).toBe('Heron <b>&</b> Sons Trap');
  expect(Array.from(box.querySelectorAll('a'), ({ href }) => href)).toEqual(['https://heron.example/']);
});

it('invites to the lottery only while its banner is switched on', () => {
  const banner = {
    footerImageUrl: 'https://media.example/banner.png',
    microSiteUrl: 'https://tickets.example/',
  };
  expect(mailFoot([], banner)).toBe('');
  expect(mailFoot([], { ...banner, emailFooterLive: true })).toContain('href="https://tickets.example/"');
});
