/*
 * A short text with a link-like button. A tap on it is counted as a click on the advert, and then
 * the partner's news opens in a tab.
 */
import { Component, inject } from '@angular/core';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { InAppAdvertService } from '../data/in-app-advert.service';

/** Explains why the app shows a partner's advert, with a link to more information. */
@Component({
  selector: 'app-explain-partner-promo',
  imports: [TranslatePipe],
  template: `
    <p>
      <b>{{ 'partnerPromo.title' | translate }}</b> {{ 'partnerPromo.text' | translate }}
    </p>
    <p>
      {{ 'partnerPromo.more' | translate }}
      <button type="button" (click)="openPartnerNews()">{{ 'partnerPromo.here' | translate }}</button>.
    </p>
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-3);
      padding: var(--space-4);
    }
    button {
      min-block-size: 44px;
      color: var(--first-text);
      text-decoration: underline;
    }
  `,
})
export class ExplainPartnerPromoComponent {
  private readonly adverts = inject(InAppAdvertService);
  private readonly generalUtils = inject(GeneralUtilsService);

  protected openPartnerNews(): void {
    // Nothing is awaited between the tap and the opening of the tab, because browsers may block a
    // tab that opens some time after the user's action.
    this.adverts.recordClick('xero');
    this.generalUtils.openTab(Environment.partnerNews);
  }
}
