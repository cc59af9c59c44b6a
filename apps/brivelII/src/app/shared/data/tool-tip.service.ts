import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DAY_MS } from '@common/time';
import { PopoverController } from '@ionic/angular/popover-controller';
import { filter, firstValueFrom } from 'rxjs';
import { UserActionService } from './user-action.service';

/** The minimum width of the window in pixels. Phones have no room for a tip beside a button. */
const MIN_WINDOW_WIDTH = 768;

const toolTips = {
  publishEvent: { action: 'seenPublishedEventUpdate', onlyManagers: true, daysSinceJoined: 14 },
  triedSearch: { action: 'seenNewSearchBox', onlyManagers: false, daysSinceJoined: 0 },
} as const;

export type ToolTip = keyof typeof toolTips;

/** Shows tips about new features. Each person sees a tip only once. */
@Service()
export class ToolTipService {
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly popovers = inject(PopoverController);
  private readonly shownToday = new Set<ToolTip>();

  /**
   * Shows a tip beside the target of the event. It does nothing if the person has already seen the tip, has just joined
   * the club, or has an alert open.
   */
  async check(name: ToolTip, anchorEvent: Event, joinedAt: number | undefined, isManager: boolean) {
    const { action, onlyManagers, daysSinceJoined } = toolTips[name];
    const isForPerson = isManager || !onlyManagers;
    if (!isForPerson || this.shownToday.has(name) || innerWidth < MIN_WINDOW_WIDTH) return;
    if (await this.alerts.getTop()) return;

    const hasJustJoined = !joinedAt || Date.now() - joinedAt <= DAY_MS * daysSinceJoined;
    if (daysSinceJoined && hasJustJoined) return;
    if (await this.hasSeen(action)) return;

    const { ToolTipPopComponent } = await import('../components/tool-tip-pop.component');
    // Don't cover a menu that was opened in the meantime.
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

  private async hasSeen(action: string): Promise<boolean> {
    const loadedRecord = this.userActions.hasAction(action).pipe(filter((record) => record !== undefined));
    return !!(await firstValueFrom(loadedRecord));
  }
}
