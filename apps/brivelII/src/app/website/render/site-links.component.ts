import { Component, input } from '@angular/core';
import { Environment } from '@common/environment';
import type { ClubRecord } from '@common/wire/session';
import type { MenuItem, SiteFooter, SiteHeader, SiteSettings } from '@common/wire/website';
import { registrationPageUrl } from '../data/site-links';
import { accountAddress, linkAddress } from './site-address';
import { SiteHtmlPipe } from './site-html.pipe';
import type { SiteLanguageService } from './site-language.service';
import { SiteWordPipe } from './site-word.pipe';

/** The links in the header or footer, with the link to log in. */
@Component({
  selector: 'app-site-links',
  imports: [SiteHtmlPipe, SiteWordPipe],
  template: `
    @for (link of links(); track $index) {
      @if (address(link); as href) {
        <a
          [attr.href]="href"
          [attr.target]="link.externalDestination ? '_blank' : null"
          [innerHTML]="link.anchorText | siteHtml"
        ></a>
      }
    }
    @if (showLogIn()) {
      <a [attr.href]="appUrl">{{ 'Log in' | siteWord }}</a>
    }
  `,
})
export class SiteLinksComponent {
  readonly links = input.required<MenuItem[]>();
  readonly showLogIn = input(false);
  protected readonly address = linkAddress;
  protected readonly appUrl = Environment.webAppBaseAddress;
}

/**
 * Returns the text and the address of the join button. It leads to the page that the club has selected, or else to the
 * registration. Returns null if the button is hidden.
 */
export function createJoinButton(
  { showJoinNow, joinLink }: SiteHeader | SiteFooter,
  club: Pick<ClubRecord, 'club'>,
  language: SiteLanguageService,
) {
  if (!showJoinNow) return null;

  const href = joinLink?.page ? linkAddress(joinLink) : registrationPageUrl(club);
  if (!href) return null;
  return { href, text: joinLink?.anchorText || language.translate('Join us') };
}

const socialNetworks = [
  { name: 'Facebook', icon: 'icon-facebook', account: 'facebook', url: 'https://www.facebook.com/' },
  { name: 'Twitter', icon: 'icon-twitter', account: 'twitter', url: 'https://twitter.com/' },
  { name: 'Instagram', icon: 'icon-instagram', account: 'Instagram', url: 'https://www.instagram.com/' },
] as const;

export interface SocialLink {
  name: (typeof socialNetworks)[number]['name'];
  icon: string;
  href: string;
}

/** Links to the club's social media accounts, which are stored as a name or an address. */
export function socialLinks({ socialAccounts }: SiteSettings): SocialLink[] {
  return socialNetworks.flatMap(({ name, icon, account, url }) => {
    const href = accountAddress(url, socialAccounts?.[account] ?? '');
    return href ? [{ name, icon, href }] : [];
  });
}
