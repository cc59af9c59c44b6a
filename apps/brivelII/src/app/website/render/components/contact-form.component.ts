/*
 * Renders an empty message form as a dialog, with labels in the website's language. No data is
 * loaded here: the club's identifier is put in an attribute of the dialog, where a script can read
 * it. The names of the inputs are the names under which the browser sends the values, so they have
 * to match what the server expects. Only the phone number is optional. The heading and the status
 * note start out empty, and screen readers announce text that is added to the note later.
 */
import { Component } from '@angular/core';
import { Environment } from '@common/environment';
import { SitePartComponent } from '../site-component';
import { SiteWordPipe } from '../site-word.pipe';

/** The form to write to a member. The website's script opens it from the member's card. */
@Component({
  selector: 'app-contact-form',
  imports: [SiteWordPipe],
  template: `
    <div
      class="contact-pop"
      role="dialog"
      aria-modal="true"
      [attr.aria-label]="'Write a message' | siteWord"
      [attr.data-club]="currentClub().club"
    >
      <form class="contact-form bg-white" method="post" [attr.action]="action">
        <div class="contact-pop-head">
          <strong></strong>
          <button type="button" class="close-pop" [attr.aria-label]="'Close' | siteWord">
            <i class="icon-close"></i>
          </button>
        </div>
        <div class="row squeezeRows">
          <label class="col-md-6"
            ><span>{{ 'FIRST NAME *' | siteWord }}</span
            ><input name="firstName" autocomplete="given-name" required
          /></label>
          <label class="col-md-6"
            ><span>{{ 'SURNAME *' | siteWord }}</span
            ><input name="lastName" autocomplete="family-name" required
          /></label>
        </div>
        <label
          ><span>{{ 'EMAIL *' | siteWord }}</span
          ><input name="email" type="email" autocomplete="email" required
        /></label>
        <label
          ><span>{{ 'PHONE' | siteWord }}</span
          ><input name="phone" type="tel" autocomplete="tel"
        /></label>
        <label
          ><span>{{ 'MESSAGE*' | siteWord }}</span
          ><textarea name="message" required></textarea>
        </label>
        <button class="button-brand">{{ 'SUBMIT' | siteWord }}</button>
        <p class="note" role="status"></p>
      </form>
    </div>
  `,
})
export class ContactFormComponent extends SitePartComponent {
  /**
   * Starts with the configured host, not with the address of the page that contains the form. The
   * value is set when the component is created and doesn't change.
   */
  protected readonly action = `${Environment.webHost}/brivel/Websites/ContactUser.do`;
}
