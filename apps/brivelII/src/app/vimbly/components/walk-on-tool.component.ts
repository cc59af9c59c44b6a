/*
 * Offers a button that starts filming through the builder service and hands the result to the
 * parent with `filmed`. Filming can start from the button or from the sheet that explains the
 * tools, and both ways end in `filmWalkOn`. The signal `walkOnStarted` is shared by them and
 * blocks a second start for a short time.
 */
import { Component, inject, output, signal } from '@angular/core';
import { ThrottleClickDirective } from '@app/shared/directives/throttle-click.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, bottomSheet } from '@app/shared/modal.service';
import type { ClubMedia } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblyBuilderService } from '../data/vimbly-builder.service';
import { explainTools } from '../vimbly.screens';

/** How long the button for the camera stays disabled after a tap, so that a second tap does nothing. */
const WALK_ON_DELAY_MS = 2000;

/** Opens the camera to film players who walk into the picture, for example for a squad video. */
@Component({
  selector: 'app-walk-on-tool',
  imports: [ionic, ThrottleClickDirective, TranslatePipe],
  template: `
    <div class="head">
      <h2>{{ 'Vimbly.home.tools' | translate }}</h2>
      <button type="button" [attr.aria-label]="'Vimbly.home.aboutTools' | translate" (click)="explainTools()">
        <ion-icon name="information-circle-outline" />
      </button>
    </div>
    <ion-list>
      <ion-item
        button
        libThrottleClick
        [debounceTime]="3000"
        [disabled]="walkOnStarted()"
        (debounceClick)="filmWalkOn()"
      >
        <ion-icon slot="start" name="videocam-outline" />
        <ion-label>
          <h3>{{ 'Vimbly.home.walkonCam' | translate }}</h3>
          <p>{{ 'Vimbly.home.walkonFor' | translate }}</p>
        </ion-label>
      </ion-item>
    </ion-list>
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-3);
    }
    ion-list {
      margin: 0;
    }
    .head ion-icon {
      font-size: 24px;
    }
  `,
})
export class WalkOnToolComponent {
  private readonly builder = inject(VimblyBuilderService);
  private readonly modals = inject(ModalService);

  /**
   * Emits only when filming has produced a media item.
   */
  readonly filmed = output<ClubMedia>();

  protected readonly walkOnStarted = signal(false);

  protected async filmWalkOn(): Promise<void> {
    // The disabled button doesn't cover a start from the explanation sheet, so the lock is checked
    // here too.
    if (this.walkOnStarted()) return;

    this.walkOnStarted.set(true);
    // The time runs from the start and not from the end of filming, so the button is also released
    // if `walkOn` fails.
    setTimeout(() => this.walkOnStarted.set(false), WALK_ON_DELAY_MS);
    const { clubMedia } = await this.builder.walkOn();
    if (clubMedia) {
      this.filmed.emit(clubMedia);
    }
  }

  protected async explainTools(): Promise<void> {
    // Set after the spread, so that it wins over a value in `bottomSheet`. A tap beside the sheet
    // doesn't close it.
    const modalStyle = { ...bottomSheet, backdropDismiss: false };
    // Here the bare name is the imported screen, not this method, which needs `this`.
    const answer = await this.modals.open(explainTools, {}, modalStyle);
    if (answer === 'walkOn') {
      await this.filmWalkOn();
    }
  }
}
