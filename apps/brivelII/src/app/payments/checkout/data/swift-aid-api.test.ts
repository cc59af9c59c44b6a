/*
 * Checks what `SwiftAidApiService` sends, by recording its requests on a fake socket.
 */
import { TestBed } from '@angular/core/testing';
import { WebsocketService } from '@app/session/data/websocket.service';
import { expect, it, vi } from 'vitest';
import { StripeService } from './stripe.service';
import { SwiftAidApiService } from './swift-aid-api.service';

it('reports each donation with its own id, and only claims tax for real payments', async () => {
  type Send = (method: string, fields: { donationId?: string; sandbox?: boolean }) => Promise<object>;
  // Has to return a promise, because `makeDonation` attaches a `catch` to it.
  const request = vi.fn<Send>(async () => ({}));
  TestBed.configureTestingModule({
    providers: [
      { provide: StripeService, useValue: { checkLiveMode: () => true } },
      { provide: WebsocketService, useValue: { request } },
    ],
  });
  const agency = TestBed.inject(SwiftAidApiService);
  // These calls can fall in the same millisecond. With the clock at 1000 for all three, the ids
  // are 1000, 1001 and 1002.
  for (let donation = 0; donation < 3; donation++) {
    agency.makeDonation('AB123', 'donor-1', 5);
  }
  await agency.getDonor('a@club.example', '');
  const sent = request.mock.calls.map(([, fields]) => fields);
  expect(new Set(sent.slice(0, 3).map(({ donationId }) => donationId)).size).toBe(3);
  // `getDonor` sends no `sandbox` field, hence the `undefined` at the end.
  expect(sent.map(({ sandbox }) => sandbox)).toEqual([false, false, false, undefined]);
});
