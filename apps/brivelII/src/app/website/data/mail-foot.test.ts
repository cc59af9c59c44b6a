/*
 * Checks the HTML of the email footer. The sponsor test parses it in a detached element, so that
 * it can compare the visible text and the resolved links, while the lottery test compares the HTML
 * string itself.
 */
import type { LotteryPartnerData } from '@common/wire/fundraising';
import type { Sponsor } from '@common/wire/website';
import { expect, it } from 'vitest';
import { emailFooterHtml } from './mail-foot';

const club = { club: 'heath', sitesData: { status: 'AWSREADY', setup: { domain: 'heath.example' } } };

it('shows all sponsors marked for emails, and links only to web addresses', () => {
  const sponsor = (sponsorName: string, targetPage: string, includeInEmail = true) => {
    // The colon test marks "javascript:alert(1)" as external, just like an https address, so this
    // flag alone doesn't decide whether a link appears.
    const externalDestination = targetPage.includes(':');
    return { sponsorName, sponsorImage: '', targetPage, externalDestination, includeInEmail } as Sponsor;
  };
  const sponsors = [
    sponsor('Heron <b>&</b> Sons', 'https://heron.example/'),
    sponsor('Trap', 'javascript:alert(1)'),
    sponsor('Quiet', 'https://quiet.example/', false),
    sponsor('Ours', 'our-butcher'),
  ];
  const box = document.createElement('div');
  box.innerHTML = emailFooterHtml(sponsors, club);
  // Without an image, the sponsor's name is shown. Its tags must be escaped, or "<b>" would be
  // missing from this text.
  expect(box.textContent).toBe('Heron <b>&</b> Sons Trap Ours');
  expect(Array.from(box.querySelectorAll('a'), ({ href }) => href)).toEqual([
    'https://heron.example/',
    'https://www.heath.example/our-butcher',
  ]);
});

it('shows the lottery banner only while it is switched on', () => {
  const banner = {
    footerImageUrl: 'https://media.example/banner.png',
    microSiteUrl: 'https://tickets.example/',
  };
  const foot = (brivelLottery: LotteryPartnerData) =>
    emailFooterHtml([], { ...club, partnerData: { brivelLottery } });
  // With no sponsors and no live banner, not even an empty paragraph may remain.
  expect(foot(banner)).toBe('');
  expect(foot({ ...banner, emailFooterLive: true })).toContain('href="https://tickets.example/"');
});
