import { Component, computed, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

/** Badges that mark a feature as new, updated or in beta until a given time, or as available on large screens only. */
@Component({
  selector: 'app-feature-badges',
  imports: [TranslatePipe],
  template: `
    @for (badge of visibleBadges(); track badge) {
      <span class="chip" [class.paid]="badge === 'new'">{{ 'featureCard.' + badge | translate }}</span>
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-1);
    }
  `,
})
export class FeatureBadgesComponent {
  readonly updatedUntil = input(0);
  readonly newUntil = input(0);
  readonly betaUntil = input(0);
  readonly desktopOnly = input(false);

  protected readonly visibleBadges = computed(() => {
    const now = Date.now();
    const until = { updated: this.updatedUntil(), new: this.newUntil(), beta: this.betaUntil() };
    const current = (Object.keys(until) as (keyof typeof until)[]).filter((badge) => until[badge] > now);
    return this.desktopOnly() ? [...current, 'desktopOnly' as const] : current;
  });
}
