/*
 * Checks whom getAutoPayOfficerId names by asking for three ids as one signed-in user of a club:
 * the treasurer's id comes back unchanged, while a member who isn't an officer and the user's own
 * id both give 0.
 */
import { TestBed } from '@angular/core/testing';
import { expect, it } from 'vitest';
import { signIn } from '../../../../../../server/src/testing/device';
import { PaymentHistoryService } from './payment-history.service';

it('doesn’t name an officer for questions who has left or no longer handles payments', async () => {
  const { enter, world, userAccountId } = await signIn('Wren Ito');
  enter('saltmarsh');
  const history = TestBed.inject(PaymentHistoryService);
  const [treasurer, player] = ['Bo Li', 'Noor Haddad'].map((name) => world.personNamed(name).userAccountId);
  const asks = (autoPayManagerId: number) => history.getAutoPayOfficerId({ autoPayManagerId });
  expect(await asks(treasurer!)).toBe(treasurer);
  expect(await asks(player!)).toBe(0);
  expect(await asks(userAccountId)).toBe(0);
});
