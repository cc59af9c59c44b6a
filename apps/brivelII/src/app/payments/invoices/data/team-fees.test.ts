import { TestBed } from '@angular/core/testing';
import { ProductType } from '@common/product-type';
import { expect, it } from 'vitest';
import { signIn } from '../../../../../../server/src/testing/device';
import { lessCredit, TeamFeesService } from './team-fees.service';
import { WHOLE_CLUB } from './team-payments.service';

it.each([
  // By hand, by the monthly payment, a credit; and what is left.
  [16.5, 0, 33.34, 0, 0],
  [16.5, 33.33, 33.34, 16.49, 0],
  [16.5, 40, 10, 16.5, 30],
])('takes off %d and %d owed a credit of %d', (due, monthly, credit, amountDue, autoPay) => {
  expect(lessCredit(due, monthly, credit)).toEqual({ amountDue, autoPay });
});

it('counts every member, also while the club’s members only begin to arrive', async () => {
  const { enter, world } = await signIn('Bo Li');
  enter('saltmarsh');
  const fees = await TestBed.inject(TeamFeesService).fees(WHOLE_CLUB, 'membership', ProductType.Membership);
  const players = world.members('saltmarsh').filter(({ waiting }) => !waiting);
  expect(fees && fees.length).toBeGreaterThan(players.length * 0.9);
  expect(fees && fees.filter(({ paidInvoices }) => paidInvoices.length).length).toBeGreaterThan(20);
});
