/*
 * Shows whether the club is connected for Gift Aid and lets somebody connect it by entering a
 * charity number. `charityIdResource` loads the stored number into the `charityId` signal, and
 * until that succeeds the template shows the loading state with a retry. Afterwards an empty
 * `charityId` leads to the buttons, and any other to the confirmation. `connectSwiftAid` sends the
 * number and then sets the signal itself, so the card changes without loading again.
 */
import { Component, inject, resource, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { RequestError } from '@app/session/data/websocket.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { SwiftAidApiService } from '../../checkout/data/swift-aid-api.service';

/** Connects a British club with the agency that claims tax back on donations. */
@Component({
  selector: 'app-gift-aid',
  imports: [ionic, LoadingStateComponent, TranslatePipe],
  template: `
    <div class="card">
      @if (!charityIdResource.hasValue()) {
        <app-loading-state [value]="charityIdResource" (retry)="charityIdResource.reload()"
          ><ion-skeleton-text
        /></app-loading-state>
      } @else if (charityId(); as id) {
        <p class="connected">
          <ion-icon name="checkmark-circle" aria-hidden="true" />
          {{ 'giftAid.connected' | translate: { id } }}
        </p>
      } @else {
        <ion-icon class="picture" name="gift-outline" aria-hidden="true" />
        <p>{{ 'giftAid.explain' | translate }}</p>
        <div class="buttons">
          @if (giftAidPages.login) {
            <ion-button fill="outline" (click)="openSwiftAidLogin()">{{
              'giftAid.setUp' | translate
            }}</ion-button>
          }
          <ion-button fill="outline" (click)="connectSwiftAid()">{{
            'giftAid.connect' | translate
          }}</ion-button>
        </div>
        @if (giftAidPages.learnMore) {
          <a target="_blank" rel="noopener" [href]="giftAidPages.learnMore">{{
            'giftAid.more' | translate
          }}</a>
        }
      }
    </div>
  `,
  styles: `
    .card {
      display: grid;
      gap: var(--space-3);
    }
    .buttons {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
    }
    .connected {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }
    .connected ion-icon {
      color: var(--yes);
    }
    .picture {
      color: var(--first-text);
      font-size: 40px;
    }
    a {
      color: var(--first-text);
      text-decoration: underline;
    }
  `,
})
export class GiftAidComponent {
  private readonly alerts = inject(AlertsService);
  private readonly api = inject(SwiftAidApiService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);

  /**
   * The template checks `login` and `learnMore` separately, so an environment without one of these
   * pages just leaves out its button or link.
   */
  protected readonly giftAidPages = Environment.giftAid;
  /**
   * The empty text means "not connected", and also applies while the number is loading.
   */
  protected readonly charityId = signal('');
  protected readonly charityIdResource = resource({
    loader: async () => {
      const { attributes } = await this.api.getCharityId();
      // The last attribute counts: two entries "A" and "B" give "B". An empty list gives
      // undefined, which is stored as the empty text.
      const latestId = attributes.at(-1)?.value;
      this.charityId.set(latestId ?? '');
      // The value only marks the loading as finished. Returning the missing number instead would
      // make `hasValue()` false, and a club that isn't connected would never get past the loading
      // state.
      return true;
    },
  });

  protected async openSwiftAidLogin(): Promise<void> {
    await this.browser.browserOpenUrl(this.giftAidPages.login);
  }

  protected async connectSwiftAid(): Promise<void> {
    const charityId = await this.alerts.prompt(
      'giftAid.connectHeader',
      'giftAid.enterNumber',
      { placeholder: 'giftAid.number' },
      'giftAid.connectNow',
    );
    // Undefined means that the prompt was dismissed, which needs no answer. An empty text was
    // submitted, so that person is told that nothing was connected.
    const isCancelled = charityId === undefined;
    if (isCancelled) return;
    if (!charityId) {
      await this.showNotConnected();
      return;
    }

    try {
      await this.loader.withLoader(() => this.api.setCharityId(charityId));
      // Reached only when the request has succeeded; after a failure the card keeps offering the
      // connection.
      this.charityId.set(charityId);
    } catch (error) {
      // Only failed requests are handled here. Other errors are passed on, so that a programming
      // mistake isn't swallowed.
      if (!(error instanceof RequestError)) throw error;
      // Request errors that don't pass this test end here without a message.
      if (isWorthReporting(error)) {
        void this.toasts.presentToast(error.message);
      }
    }
  }

  private async showNotConnected(): Promise<void> {
    void this.alerts.showMessage('giftAid.notConnected');
  }
}
