/*
 * Follows one campaign from the visit to the new club, and checks which analytics events and user
 * attributes come out.
 */
import { TestBed } from '@angular/core/testing';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { expect, it, vi } from 'vitest';
import { SqueezePageService } from './squeeze-page.service';

it('records only the first campaign, once for the visit and once for the new club', () => {
  const emitEvent = vi.fn();
  const record = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      { provide: AnalyticsService, useValue: { emitEvent } },
      { provide: UserAttributesService, useValue: { record } },
    ],
  });
  const service = TestBed.inject(SqueezePageService);
  expect(service.getSqpTypeRef()).toBe(false);
  service.setSqpTypeRef('1');
  // The second call returns early because a campaign is already set, so the visit is counted once.
  service.setSqpTypeRef('1');
  service.recordSqpSignUp('1', { dravoVoucherId: 4 }, 7);
  // No campaign has this ref, so neither an event nor an attribute is added.
  service.recordSqpSignUp('unknown', { dravoVoucherId: 4 }, 7);

  expect(emitEvent.mock.calls).toEqual([
    ['signup-promo', 'signup-sqp-admin_tools'],
    ['signup-promo', 'signup-sqp-complete-admin_tools'],
  ]);
  // The service also sends an attributeId and two time fields, which toMatchObject ignores.
  expect(record.mock.calls).toMatchObject([
    [{ name: 'squeezePageSignUp', value: 'admin_tools', dravoVoucherId: 4, userAccountId: 7 }],
  ]);
});
