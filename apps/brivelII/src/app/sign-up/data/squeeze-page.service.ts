import { inject, Service } from '@angular/core';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import type { ClubRecord } from '@common/wire/session';

/** A campaign with its own landing page. All texts are translation keys. */
export interface SqueezePageType {
  ref: string;
  type: string;
  title: string;
  actionText: string;
  img: string;
}

const squeezePageTypes: readonly SqueezePageType[] = [
  {
    ref: '1',
    type: 'admin_tools',
    title: '#1 admin tool for your club',
    actionText: 'Sign up today \u{1F44B}',
    img: './assets/gfx/squeezePageImages/sqp_admin-tool.png',
  },
];
const ANALYTICS_CATEGORY = 'signup-promo';

/** Remembers which campaign brought the person, until the app is closed. */
@Service()
export class SqueezePageService {
  private readonly analytics = inject(AnalyticsService);
  private readonly attributes = inject(UserAttributesService);

  private sqpTypeRef?: string;
  sqpType?: SqueezePageType;

  /** Sets the campaign, unless there is already one. */
  setSqpTypeRef(ref: string): void {
    if (this.sqpTypeRef) return;

    this.sqpTypeRef = ref;
    this.sqpType = this.getSqpType(ref);
    if (this.sqpType) {
      this.analytics.emitEvent(ANALYTICS_CATEGORY, `signup-sqp-${this.sqpType.type}`);
    }
  }

  getSqpTypeRef(): string | false {
    return this.sqpTypeRef ?? false;
  }

  getSqpType(ref: string): SqueezePageType | undefined {
    return squeezePageTypes.find((type) => type.ref === ref);
  }

  /** Records that somebody from this campaign has created a club. */
  recordSqpSignUp(
    ref: string,
    { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>,
    userAccountId: number,
  ): void {
    const sqpType = this.getSqpType(ref);
    if (!sqpType) return;
    void this.attributes.record({
      attributeId: -1,
      userAccountId,
      dravoVoucherId,
      created: -1,
      edited: -1,
      name: 'squeezePageSignUp',
      value: sqpType.type,
    });
    this.analytics.emitEvent(ANALYTICS_CATEGORY, `signup-sqp-complete-${sqpType.type}`);
  }
}
