import { inject, Service } from '@angular/core';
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
  helpPage: string;
  completed?: boolean;
}

const PAYMENTS_HELP_PAGE = 'collectingPaymentswithPaymentAccounts';

const allAchievements: Achievement[] = [
  { type: 'hasUsedBrivelMail', icon: 'mail-outline', link: { appPath: '/app/manage' }, helpPage: 'members' },
  {
    type: 'selectedTeam',
    icon: 'shirt-outline',
    link: { appPath: '/app/events' },
    helpPage: 'selectionManager',
  },
  {
    type: 'markedAttendance',
    icon: 'checkbox-outline',
    link: { appPath: '/app/events' },
    helpPage: 'availability',
  },
  {
    type: 'addedMatchStats',
    icon: 'stats-chart-outline',
    link: { appPath: '/app/events' },
    helpPage: 'calendar',
  },
  {
    type: 'usedDesktop',
    icon: 'desktop-outline',
    link: { appPath: '/app/desktopLogin' },
    helpPage: 'desktop',
  },
  {
    type: 'hasConnectedPaymentAccount',
    icon: 'card-outline',
    link: { funcName: 'brivelPay' },
    helpPage: PAYMENTS_HELP_PAGE,
  },
];

@Service()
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
    allAchievements.map((achievement) => this.watchAchievement(achievement)),
  );

  private watchAchievement(achievement: Achievement): Observable<Achievement> {
    return this.userActions.hasAction(achievement.type).pipe(
      map((action) => {
        const isLoaded = action !== undefined;
        return { ...achievement, completed: isLoaded ? !!action : undefined };
      }),
    );
  }
}

/** A button below an achievement. "takeMe" opens a page of the app, and the others explain something. */
export type AchievementOption = 'takeMe' | 'this' | 'cards' | 'directDebit';

export function achievementOptions(achievementType: string, isNative: boolean): AchievementOption[] {
  switch (achievementType) {
    case 'hasUsedBrivelMail':
    case 'selectedTeam':
    case 'markedAttendance':
    case 'addedMatchStats':
      return ['this'];
    case 'usedDesktop':
      return isNative ? ['takeMe', 'this'] : ['this'];
    case 'hasConnectedPaymentAccount':
      return ['takeMe', 'cards', 'directDebit'];
    default:
      return ['takeMe', 'this'];
  }
}
