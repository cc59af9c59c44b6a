/*
 * Moves the given week object one period back or forward and shows the name of the period it has
 * reached. The bar keeps no date itself, so whoever passed in the object works with the same
 * moves. The later button is disabled while the week reports its current period, whereas going
 * back has no limit here.
 */
import { Component, input, model } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import type { ChartType } from '../data/fitness-league';
import type { FitnessWeek } from '../data/fitness-week';

/**
 * Lets people go to another week or day. Some pages show either steps or minutes. There, people can also switch between
 * them.
 */
@Component({
  selector: 'app-strivo-week-bar',
  imports: [ionic, TranslatePipe],
  template: `
    <div class="way">
      <ion-button fill="clear" [attr.aria-label]="'strivo.earlier' | translate" (click)="week().moveBy(-1)">
        <ion-icon slot="icon-only" name="chevron-back" />
      </ion-button>
      <strong role="status">
        {{ week().periodName().label | translate: { day: week().periodName().day } }}
      </strong>
      <ion-button
        fill="clear"
        [disabled]="week().isCurrentPeriod()"
        [attr.aria-label]="'strivo.later' | translate"
        (click)="week().moveBy(1)"
      >
        <ion-icon slot="icon-only" name="chevron-forward" />
      </ion-button>
    </div>
    @if (chartType(); as type) {
      <ion-segment [value]="type" (ionChange)="chooseType($event.detail.value)">
        <ion-segment-button value="steps">{{ 'strivo.steps' | translate }}</ion-segment-button>
        <ion-segment-button value="minutes">{{ 'strivo.minutes' | translate }}</ion-segment-button>
      </ion-segment>
    }
  `,
  styles: `
    .way {
      display: flex;
      align-items: center;
      justify-content: space-between;
      margin-block-end: var(--space-2);
    }
    ion-segment-button {
      text-transform: capitalize;
    }
  `,
})
export class StrivoWeekBarComponent {
  readonly week = input.required<FitnessWeek>();
  /**
   * Without a value, the template leaves out the whole segment. With one, a choice is written back
   * to a parent that binds it both ways.
   */
  readonly chartType = model<ChartType>();

  protected chooseType(type: unknown): void {
    // The cast checks nothing at runtime. It relies on the template, whose two segment buttons
    // have the values `steps` and `minutes`.
    this.chartType.set(type as ChartType);
  }
}
