/*
 * Asks the person whether they want notifications, in one of two layouts chosen by `inApp`. With
 * it, three paragraphs of explanation and a button in the footer are shown; without it, a single
 * toggle. Both controls lead to `doNotifications()`, which starts the browser's permission request
 * where that is needed and then closes the modal with true.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { PlatformService } from '@app/platform/data/platform.service';
import { WebPushService } from '@app/platform/data/web-push.service';
import { ClubService } from '@app/session/data/club.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Explains why notifications are useful, before the device asks for permission. Returns true if the person wants them.
 */
@Component({
  selector: 'app-push-permission-prompt',
  imports: [ionic, ModalHeadComponent, ClubCrestComponent, SafePipe, TranslatePipe],
  template: `
    <app-modal-head [title]="title() | translate" />
    <ion-content>
      <div class="picture">
        <app-club-crest [club]="club()" />
        <ion-icon name="notifications-outline" />
      </div>
      @if (inApp()) {
        @for (part of ['p1', 'p2', 'p3']; track part) {
          <p [innerHTML]="'pushExplained.' + part | translate | safe: 'html'"></p>
        }
      } @else {
        <ion-list>
          <ion-item>
            <ion-toggle (ionChange)="doNotifications()">{{ 'pushExplained.turnOn' | translate }}</ion-toggle>
          </ion-item>
        </ion-list>
      }
    </ion-content>
    @if (inApp()) {
      <ion-footer>
        <ion-toolbar>
          <ion-button expand="block" (click)="doNotifications()">{{
            'pushExplained.yes' | translate
          }}</ion-button>
        </ion-toolbar>
      </ion-footer>
    }
  `,
  styles: `
    .picture {
      display: flex;
      align-items: center;
      justify-content: center;
      gap: var(--space-4);
      padding-block: var(--space-5);
    }
    .picture ion-icon {
      font-size: 48px;
      color: var(--first-text);
    }
  `,
})
export class PushPermissionPromptComponent extends ModalScreen<true> {
  private readonly webPush = inject(WebPushService);
  /**
   * Read once, when the prompt is created.
   */
  private readonly isOnHomeScreen = inject(PlatformService).isOnHomeScreen;

  readonly inApp = input(false);

  /**
   * Gives a translation key, which the template translates. With `inApp` false and
   * `isOnHomeScreen` true, for example, it is 'pushExplained.homeScreen'.
   */
  protected readonly title = computed(() => {
    if (this.inApp()) return 'pushExplained.title';
    return this.isOnHomeScreen ? 'pushExplained.homeScreen' : 'pushExplained.desktop';
  });

  /**
   * `requireSync` makes `toSignal` throw unless a club is emitted on subscription, so the crest
   * never gets undefined.
   */
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  protected async doNotifications(): Promise<void> {
    // In the app for phones, the device asks for permission later, without a tap.
    if (!this.inApp()) {
      // Started before any `await`, while the tap still counts as a user gesture, which browsers
      // may require for this request.
      void this.webPush.requestPermission();
    }
    // The browser's answer isn't awaited, so true means that the person agreed here, not that
    // permission was granted.
    await this.close(true);
  }
}
