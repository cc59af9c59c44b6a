import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DAY_MS } from '@common/time';
import { PopoverController } from '@ionic/angular/popover-controller';
import { filter, firstValueFrom } from 'rxjs';
import { UserActionService } from './user-action.service';

/** A phone has no room beside its buttons. */
const WIDE = 768;

const toolTips = {
  publishEvent: { action: 'seenPublishedEventUpdate', onlyManagers: true, daysSinceJoined: 14 },
  triedSearch: { action: 'seenNewSearchBox', onlyManagers: false, daysSinceJoined: 0 },
} as const;

export type ToolTip = keyof typeof toolTips;

/** Points once at something new. */
@Injectable({ providedIn: 'root' })
export class ToolTipService {
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly popovers = inject(PopoverController);
  private readonly shownToday = new Set<ToolTip>();

  /** Shows a tip at the event's target, unless this person has seen it, is new in the club or busy with an alert. */
  async check(name: ToolTip, anchorEvent: Event, joinedAt: number | undefined, isManager: boolean) {
    const { action, onlyManagers, daysSinceJoined } = toolTips[name];
    if (this.shownToday.has(name) || innerWidth < WIDE || (onlyManagers && !isManager)) return;
    if (await this.alerts.getTop()) return;

    const isNew = !joinedAt || Date.now() - joinedAt <= DAY_MS * daysSinceJoined;
    if (daysSinceJoined && isNew) return;

    const seen = await firstValueFrom(
      this.userActions.hasAction(action).pipe(filter((known) => known !== undefined)),
    );
    if (seen) return;

    const { ToolTipPopComponent } = await import('../components/tool-tip-pop.component');
    // It would lie over a menu that was opened meanwhile.
    if ((await this.popovers.getTop()) || this.shownToday.has(name)) return;

    this.shownToday.add(name);
    const popover = await this.popovers.create({
      component: ToolTipPopComponent,
      componentProps: { name },
      cssClass: 'popToolTip',
      event: anchorEvent,
      showBackdrop: false,
    });
    await popover.present();
    this.userActions.record(action);
  }
}
