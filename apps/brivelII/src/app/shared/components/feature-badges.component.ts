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
    const badges: ('updated' | 'new' | 'beta' | 'desktopOnly')[] = [];
    if (this.updatedUntil() > now) badges.push('updated');
    if (this.newUntil() > now) badges.push('new');
    if (this.betaUntil() > now) badges.push('beta');
    if (this.desktopOnly()) badges.push('desktopOnly');
    return badges;
  });
}
