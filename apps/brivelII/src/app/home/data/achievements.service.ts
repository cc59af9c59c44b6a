import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { combineLatest, map, type Observable } from 'rxjs';
import type { PageLink } from './goto-page.service';

export interface Achievement {
  /** The name of the user action that the server records. */
  type: string;
  icon: string;
  /** The page where people can earn the achievement. */
  link: PageLink;
  /** The name of the help page. */
  help: string;
  completed?: boolean;
}

const aboutPayments = 'collectingPaymentswithPaymentAccounts';

const all: Achievement[] = [
  { type: 'hasUsedBrivelMail', icon: 'mail-outline', link: { appPath: '/app/manage' }, help: 'members' },
  { type: 'selectedTeam', icon: 'shirt-outline', link: { appPath: '/app/events' }, help: 'selectionManager' },
  {
    type: 'markedAttendance',
    icon: 'checkbox-outline',
    link: { appPath: '/app/events' },
    help: 'availability',
  },
  {
    type: 'addedMatchStats',
    icon: 'stats-chart-outline',
    link: { appPath: '/app/events' },
    help: 'calendar',
  },
  { type: 'usedDesktop', icon: 'desktop-outline', link: { appPath: '/app/desktopLogin' }, help: 'desktop' },
  {
    type: 'hasConnectedPaymentAccount',
    icon: 'card-outline',
    link: { funcName: 'brivelPay' },
    help: aboutPayments,
  },
];

@Injectable({ providedIn: 'root' })
export class AchievementsService {
  private readonly userActions = inject(UserActionService);

  constructor() {
    // The club may have connected its payment account elsewhere or long ago, so record it now.
    inject(ClubService).currentClub.subscribe(({ stripeConnectedAccountId = 0, goCardlessAccountId = 0 }) => {
      const hasAccount = stripeConnectedAccountId > 0 || goCardlessAccountId > 0;
      if (hasAccount) {
        this.userActions.recordOnce('hasConnectedPaymentAccount');
      }
    });
  }

  readonly achievements: Observable<Achievement[]> = combineLatest(
    all.map((achievement) =>
      this.userActions
        .hasAction(achievement.type)
        .pipe(
          map((done) => ({ ...achievement, completed: done ? true : done === false ? false : undefined })),
        ),
    ),
  );
}

/**
 * Says which of the four buttons below an achievement are visible: one that opens the page, one that explains the
 * achievement, and two about ways to pay.
 */
export function optionsOf(type: string, isNative: boolean): [boolean, boolean, boolean, boolean] {
  if (['hasUsedBrivelMail', 'selectedTeam', 'markedAttendance', 'addedMatchStats'].includes(type)) {
    return [false, true, false, false];
  }
  if (type === 'usedDesktop') return [isNative, true, false, false];
  if (type === 'hasConnectedPaymentAccount') return [true, false, true, true];
  return [true, true, false, false];
}
