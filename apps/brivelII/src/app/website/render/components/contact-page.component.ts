/*
 * Gathers what visitors need to reach the club: a phone link, the venues and the data for the
 * message form. `loadData` collects these one after the other, and the template leaves out the
 * column with the venues if there is neither a venue nor a phone number. The key for the form's
 * scripts is kept outside the template, so `scripts` has to be called after `loadData`.
 */
import { Component, inject, signal } from '@angular/core';
import { EmailService } from '@app/shared/data/email.service';
import { RecaptchaKeyService } from '../recaptcha-key.service';
import { safeExternalUrl } from '../site-address';
import { SiteBannerComponent } from '../site-banner.component';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteHeadingComponent } from '../site-heading.component';
import { messageFormScripts, SiteMessageFormComponent } from '../site-message-form.component';
import { SiteVenueComponent } from '../site-venue.component';
import { type SiteVenue, SiteVenuesService } from '../site-venues.service';

/** The contact page, with the club's venues and a form to write to the club. */
@Component({
  selector: 'app-contact-page',
  imports: [
    SiteBannerComponent,
    SiteFrameComponent,
    SiteHeadingComponent,
    SiteMessageFormComponent,
    SiteVenueComponent,
  ],
  template: `
    <app-site-frame>
      <section class="about" id="content">
        <app-site-banner [page]="page()" [siteSettings]="siteSettings()" [club]="club()" />
        <div class="section" [class.two]="locations().length || phone()">
          @if (locations().length || phone()) {
            <div>
              <div class="caption">
                <app-site-heading text="Find *us*" />
              </div>
              @for (place of locations(); track place.addressId) {
                <app-site-venue [venue]="place" />
              }
              @if (phone(); as phone) {
                <a class="more" [attr.href]="phone.href">{{ phone.text }}</a>
              }
            </div>
          }
          <div>
            <div class="caption">
              <app-site-heading text="Write to *us*" />
            </div>
            <app-site-message-form [club]="club()" [dravoEncrypted]="dravoEncrypted()" />
          </div>
        </div>
      </section>
    </app-site-frame>
  `,
})
export class ContactPageComponent extends SitePageComponent {
  private readonly emails = inject(EmailService);
  private readonly recaptchaService = inject(RecaptchaKeyService);
  private readonly venues = inject(SiteVenuesService);

  readonly bodyClass = 'contact-page';
  protected readonly locations = signal<SiteVenue[]>([]);
  protected readonly dravoEncrypted = signal('');
  /**
   * `href` is null if no acceptable link can be made from the number. The template then still
   * shows the number as text.
   */
  protected readonly phone = signal<{ text: string; href: string | null } | undefined>(undefined);
  /**
   * A plain field is enough, because only `scripts` reads it and the template doesn't depend on
   * it.
   */
  private recaptchaKey = '';

  override async loadData(): Promise<void> {
    const { phoneNumber } = this.page().data;
    // Without a phone number the signal stays undefined, which hides the link.
    if (phoneNumber) {
      this.phone.set({ text: phoneNumber, href: phoneLink(phoneNumber) });
    }
    this.locations.set(await this.venues.loadVenuesOfPage(this.page(), this.club()));
    this.dravoEncrypted.set(await this.emails.getEmbedEncryptedId(this.club().dravoVoucherId));
    // The key is requested for this club and depends on whether the page is a preview.
    this.recaptchaKey = await this.recaptchaService.getKey(this.club(), this.preview());
  }

  override scripts(): string {
    return messageFormScripts(this.recaptchaKey);
  }
}

/**
 * Turns "+44 (0)20 123" into "tel:+4420123". A number without a plus sign before "(0)" keeps its
 * zero, so "(0)20 123" becomes "tel:020123".
 */
function phoneLink(phoneNumber: string): string | null {
  // The zero in "+44 (0)20" is only dialled within the country.
  const internationalNumber = phoneNumber.replace(/(\+.*)\(0\)/, '$1');
  // Removes spaces, brackets, hyphens and letters, and keeps digits and plus signs.
  const digits = internationalNumber.replace(/[^\d+]/g, '');
  return safeExternalUrl(`tel:${digits}`);
}
