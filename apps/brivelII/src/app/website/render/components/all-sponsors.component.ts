/*
 * Loads the club's sponsors once and shows their logos, each with a link if the sponsor has a
 * usable address. The path of the part decides whether the secondary sponsors are included.
 * `loadData` fills two signals that the template compares with each other, and without sponsors
 * the template renders nothing at all.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { toResizedImageUrl } from '@app/platform/data/urls';
import type { Sponsor } from '@common/wire/website';
import { SponsorsService } from '../../data/sponsors.service';
import { waitForData } from '../loaded';
import { linkAddress } from '../site-address';
import { SitePartComponent } from '../site-component';
import { SiteHeadingComponent } from '../site-heading.component';

/** Shows the club's sponsors, or only the headline sponsors if the part's name is "headlineSponsors". */
@Component({
  selector: 'app-all-sponsors',
  imports: [SiteHeadingComponent],
  template: `
    @if (sponsors().length) {
      <section class="sponsors" [class.headline]="showsOnlyHeadline()" [class.grey]="isGrey()">
        <div class="caption">
          <app-site-heading text="Our *sponsors*" />
        </div>
        <ul>
          @for (sponsor of sponsors(); track sponsor.uuid) {
            <li [class.headline]="headline().includes(sponsor)">
              @if (sponsorUrl(sponsor); as href) {
                <a
                  [attr.href]="href"
                  [attr.target]="sponsor.externalDestination ? '_blank' : null"
                  rel="noopener"
                  ><img
                    [attr.src]="pictureUrl(sponsor.sponsorImage)"
                    [attr.alt]="sponsor.sponsorName"
                    loading="lazy"
                /></a>
              } @else {
                <img
                  [attr.src]="pictureUrl(sponsor.sponsorImage)"
                  [attr.alt]="sponsor.sponsorName"
                  loading="lazy"
                />
              }
            </li>
          }
        </ul>
      </section>
    }
  `,
})
export class AllSponsorsComponent extends SitePartComponent {
  private readonly sponsorsService = inject(SponsorsService);

  protected readonly sponsors = signal<Sponsor[]>([]);
  /**
   * The template finds headline sponsors with `includes`, which compares object identity. So this
   * list has to hold the very same objects as `sponsors`, not copies.
   */
  protected readonly headline = signal<Sponsor[]>([]);
  /**
   * Looks for "headline" anywhere in the path, with this exact case.
   */
  protected readonly showsOnlyHeadline = computed(() => this.path().includes('headline'));
  /** True if the logos are grey until the mouse is over them. */
  protected readonly isGrey = computed(() => !!this.currentClub().sitesData?.sitesContent?.sponsorHover);
  protected readonly pictureUrl = (source: string) => toResizedImageUrl(source, 720);

  override async loadData(): Promise<void> {
    const sponsors = await waitForData(this.sponsorsService.getViewAllSponsors(), 'The sponsors');
    const { headline, secondary } = sponsors;
    this.headline.set(headline);
    // Headline sponsors come first. Spreading the lists makes a new array but keeps the sponsor
    // objects, which the comparison in the template relies on.
    this.sponsors.set(this.showsOnlyHeadline() ? headline : [...headline, ...secondary]);
  }

  /**
   * If the result is null, the template shows the logo without a link around it.
   */
  protected sponsorUrl({ targetPage, externalDestination }: Sponsor): string | null {
    return linkAddress({ page: targetPage, externalDestination });
  }
}
