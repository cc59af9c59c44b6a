import { Component, computed, inject, input } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { ionic } from '@app/shared/ionic';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { optionsOf } from '../data/achievements.service';

/** The options for an achievement. Closes with "takeMe", or with "learnMore" and the topic as its role. */
@Component({
  selector: 'app-achievement-options',
  imports: [ionic, TranslatePipe],
  template: `
    <h2>{{ 'achievements.' + type() | translate }}</h2>
    @if (shown()[0]) {
      <ion-button expand="block" size="small" fill="outline" (click)="takeMe()">
        {{ 'achievements.takeMe' | translate }}
      </ion-button>
    }
    @for (about of ['this', 'cards', 'directDebit']; track about) {
      @if (shown()[$index + 1]) {
        <ion-button expand="block" size="small" fill="outline" (click)="learnMore(about)">
          {{ 'achievements.learn.' + about | translate }}
        </ion-button>
      }
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
      padding: var(--space-4);
    }
    h2 {
      font: var(--kit-title);
      text-align: center;
    }
  `,
})
export class AchievementOptionsComponent {
  private readonly popovers = inject(PopoverController);
  private readonly isNative = inject(PlatformService).isNative;

  readonly type = input.required<string>();
  protected readonly shown = computed(() => optionsOf(this.type(), this.isNative));

  protected async learnMore(role: string): Promise<void> {
    await this.popovers.dismiss('learnMore', role);
  }

  protected async takeMe(): Promise<void> {
    await this.popovers.dismiss('takeMe');
  }
}
