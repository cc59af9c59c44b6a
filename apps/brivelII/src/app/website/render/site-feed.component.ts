import { Component, computed, input } from '@angular/core';
import { Environment } from '@common/environment';
import { accountName, safeExternalUrl } from './site-address';
import { SiteWordPipe } from './site-word.pipe';

/** A social media feed. It starts as a link, which the social network's own script replaces with the posts. */
@Component({
  selector: 'app-site-feed',
  imports: [SiteWordPipe],
  template: `
    <div class="feed bg-white">
      @if (href(); as href) {
        @if (network() === 'twitter') {
          <a
            class="twitter-timeline more"
            data-height="480"
            [attr.data-widgets]="widgetsScriptUrl"
            [attr.href]="href"
            rel="noopener"
            ><i class="icon-twitter"></i>{{ 'Tweets by {name}' | siteWord: { name: accountName() } }}</a
          >
        } @else {
          <a class="more" [attr.href]="href" [attr.insta]="code() || null" rel="noopener"
            ><i class="icon-instagram"></i>{{ 'Instagram by {name}' | siteWord: { name: accountName() } }}</a
          >
        }
      }
    </div>
  `,
})
export class SiteFeedComponent {
  readonly network = input.required<'twitter' | 'instagram'>();
  /** The account as it was entered: with or without "@", or as an address. */
  readonly handle = input.required<string>();
  /** The code with which the network's script finds the posts. */
  readonly code = input('');

  protected readonly widgetsScriptUrl = Environment.twitterWidgets || null;
  protected readonly accountName = computed(() => accountName(this.handle()));
  protected readonly href = computed(() => {
    const name = encodeURIComponent(this.accountName());
    if (!name) return null;

    const url =
      this.network() === 'twitter'
        ? `https://twitter.com/${name}?ref_src=twsrc%5Etfw`
        : `https://www.instagram.com/${name}/?hl=en`;
    return safeExternalUrl(url);
  });
}
