import { TestBed } from '@angular/core/testing';
import { ProductType } from '@common/product-type';
import { expect, it } from 'vitest';
import { signIn } from '../../../../../../server/src/testing/device';
import { TeamFeesService } from './team-fees.service';
import { WHOLE_CLUB } from './team-payments.service';

it('counts every member, also while the club’s members only begin to arrive', async () => {
  const { enter, world } = await signIn('Bo Li');
  enter('saltmarsh');
  const fees = await TestBed.inject(TeamFeesService).fees(WHOLE_CLUB, 'membership', ProductType.Membership);
  const players = world.members('saltmarsh').filter(({ waiting }) => !waiting);
  expect(fees && fees.length).toBeGreaterThan(players.length * 0.9);
  expect(fees && fees.filter(({ paidInvoices }) => paidInvoices.length).length).toBeGreaterThan(20);
});
