import { Component } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Explains how to activate the rewards, before Android's settings open. */
@Component({
  selector: 'app-android-rewards-activate-info',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'rewards.android.title' | translate" />
    <ion-content>
      <video
        controls
        autoplay
        playsinline
        preload="auto"
        width="200"
        height="500"
        poster="./assets/gfx/brivel-rewards/AndroidActivate.JPEG"
        [muted]="true"
      >
        <source src="./assets/gfx/brivel-rewards/AndroidActivate.mp4" type="video/mp4" />
        {{ 'reels.noVideo' | translate }}
        <img src="./assets/gfx/brivel-rewards/AndroidActivate.JPEG" alt="" />
      </video>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <div class="answers">
          <ion-button fill="outline" (click)="close(false)">{{ 'Cancel' | translate }}</ion-button>
          <ion-button (click)="close(true)">{{ 'rewards.android.continue' | translate }}</ion-button>
        </div>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    video {
      display: block;
      margin-inline: auto;
      border-radius: var(--radius-card);
    }
    .answers {
      display: grid;
      grid-template-columns: 1fr 1fr;
      padding-inline: var(--space-4);
    }
  `,
})
export class AndroidRewardsActivateInfoComponent extends ModalScreen<boolean> {}
