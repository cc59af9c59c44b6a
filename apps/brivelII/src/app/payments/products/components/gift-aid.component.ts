import { Component, inject, resource, signal } from '@angular/core';
import { SwiftAidApiService } from '@app/fundraising/data/swift-aid-api.service';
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

/** Connects a British club with the agency that claims tax back on donations. */
@Component({
  selector: 'app-gift-aid',
  imports: [ionic, LoadingStateComponent, TranslatePipe],
  template: `
    <div class="card">
      @if (!known.hasValue()) {
        <app-loading-state [value]="known" (retry)="known.reload()"><ion-skeleton-text /></app-loading-state>
      } @else if (charityId(); as id) {
        <p class="connected">
          <ion-icon name="checkmark-circle" aria-hidden="true" />
          {{ 'giftAid.connected' | translate: { id } }}
        </p>
      } @else {
        <ion-icon class="picture" name="gift-outline" aria-hidden="true" />
        <p>{{ 'giftAid.explain' | translate }}</p>
        <div class="buttons">
          @if (pages.login) {
            <ion-button fill="outline" (click)="openSwiftAidLogin()">{{
              'giftAid.setUp' | translate
            }}</ion-button>
          }
          <ion-button fill="outline" (click)="connectSwiftAid()">{{
            'giftAid.connect' | translate
          }}</ion-button>
        </div>
        @if (pages.learnMore) {
          <a target="_blank" rel="noopener" [href]="pages.learnMore">{{ 'giftAid.more' | translate }}</a>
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

  protected readonly pages = Environment.giftAid;
  protected readonly charityId = signal('');
  protected readonly known = resource({
    loader: async () => {
      const { attributes } = await this.api.getCharityId();
      this.charityId.set(attributes.at(-1)?.value ?? '');
      return true;
    },
  });

  protected async openSwiftAidLogin(): Promise<void> {
    await this.browser.browserOpenUrl(this.pages.login);
  }

  protected async connectSwiftAid(): Promise<void> {
    const field = { placeholder: 'giftAid.number' };
    const number = await this.alerts.prompt(
      'giftAid.connectHeader',
      'giftAid.enterNumber',
      field,
      'giftAid.connectNow',
    );
    if (number === undefined) return;
    if (!number) return this.tellNotConnected();
    try {
      await this.loader.withLoader(() => this.api.setCharityId(number));
      this.charityId.set(number);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        void this.toasts.presentToast(error.message);
      }
    }
  }

  private async tellNotConnected(): Promise<void> {
    void this.alerts.showMessage('giftAid.notConnected');
  }
}
