/*
 * Builds the contact form as plain markup for a script to operate. The club's contact lists decide
 * the layout: none replaces the form with a short note, one goes into a hidden field, and several
 * give the visitor a choice. The encrypted id and the club's own id travel along in hidden fields.
 * The submit button starts disabled, so a page with this form also needs the output of
 * messageFormScripts, or nobody can send anything.
 */
import { Component, computed, input } from '@angular/core';
import { Environment } from '@common/environment';
import type { ClubRecord } from '@common/wire/session';
import { siteContacts } from '../data/email-lists';
import { recaptchaScript, siteScriptTag } from './site-shell';
import { SiteWordPipe } from './site-word.pipe';

/** The form to write to the club. The website's script sends it and shows the result. */
@Component({
  selector: 'app-site-message-form',
  imports: [SiteWordPipe],
  template: `
    @if (contactLists().length) {
      <form class="contact-form bg-white" method="post" data-form="club" [attr.action]="action">
        <div class="thanks" hidden>
          <i class="icon-email"></i>
          <h3>{{ 'Thanks for your message!' | siteWord }}</h3>
          <p>{{ 'We will do our best to get back to you as soon as possible.' | siteWord }}</p>
        </div>
        <fieldset>
          <div class="row" [class.squeezeRows]="contactLists().length > 1">
            @if (contactLists().length > 1) {
              <label
                ><span>{{ 'TO' | siteWord }}</span
                ><select name="to">
                  @for (list of contactLists(); track list) {
                    <option [attr.value]="list">{{ listLabel(list) }}</option>
                  }
                </select></label
              >
            } @else {
              <input type="hidden" name="to" [attr.value]="contactLists()[0]" />
            }
            <label class="col-md-6"
              ><span>{{ 'FIRST NAME *' | siteWord }}</span
              ><input name="first" autocomplete="given-name" required
            /></label>
            <label class="col-md-6"
              ><span>{{ 'SURNAME *' | siteWord }}</span
              ><input name="last" autocomplete="family-name" required
            /></label>
          </div>
          <label
            ><span>{{ 'EMAIL *' | siteWord }}</span
            ><input name="email" type="email" autocomplete="email" required
          /></label>
          <label
            ><span>{{ 'PHONE *' | siteWord }}</span
            ><input name="phone" type="tel" autocomplete="tel" required
          /></label>
          <label
            ><span>{{ 'MESSAGE*' | siteWord }}</span
            ><textarea name="message" required></textarea>
          </label>
          <input type="hidden" name="x" [attr.value]="dravoEncrypted()" />
          <input type="hidden" name="c" [attr.value]="club().club" />
          <!-- The website's script enables this button. Without the script, the message would be lost. -->
          <button class="button-brand" disabled>
            {{ 'SUBMIT' | siteWord }}
          </button>
        </fieldset>
        <p class="note" role="status"></p>
        <p class="note">
          {{ 'This site is protected by reCAPTCHA and the Google' | siteWord }}
          <a href="https://policies.google.com/privacy">{{ 'Privacy Policy' | siteWord }}</a>
          {{ 'and' | siteWord }}
          <a href="https://policies.google.com/terms">{{ 'Terms of Service' | siteWord }}</a>{{
            ' apply.' | siteWord
          }}
        </p>
      </form>
      <p class="unscripted">
        {{ 'To write to the club here, turn on JavaScript in your browser.' | siteWord }}
      </p>
    } @else {
      <p class="empty">{{ 'You can’t write to the club here yet.' | siteWord }}</p>
    }
  `,
})
export class SiteMessageFormComponent {
  /**
   * Supplies both the contact lists to choose from and the id in the hidden field "c".
   */
  readonly club = input.required<ClubRecord>();
  /** The club's encrypted id, which tells the server where to send the message. */
  readonly dravoEncrypted = input('');
  /**
   * Depends only on the environment, so it is a plain field and not a signal. The name attributes
   * in the template are the keys of a form submission to this address, so renaming an input
   * changes what is submitted.
   */
  protected readonly action = `${Environment.webHost}/brivel/Websites/ContactWebMaster.do`;
  /**
   * The template tests the length of this list for 0, 1 or more entries. It also tracks the
   * options by the list name itself, so the names should be distinct.
   */
  protected readonly contactLists = computed(() => siteContacts(this.club()));

  /**
   * Changes only the label that the visitor sees. The option's value keeps the name exactly as
   * stored, so "coaches" is shown as "Coaches" but submitted as "coaches". The remaining letters
   * are left alone, and an empty name stays empty.
   */
  protected listLabel(listName: string): string {
    return listName.charAt(0).toUpperCase() + listName.slice(1);
  }
}

/** The scripts that send the form and, with a key, protect it from spam. */
export const messageFormScripts = (recaptchaKey: string) =>
  recaptchaScript(recaptchaKey) + siteScriptTag('message');
