/*
 * Runs one upload that ends after a club switch and one that doesn't, using stubs that share a
 * changeable club name and a manually triggered server reply.
 */
import { TestBed } from '@angular/core/testing';
import { HttpService } from '@app/platform/data/http.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { SiteDocument } from '@common/wire/website';
import { BehaviorSubject, Subject } from 'rxjs';
import { expect, it } from 'vitest';
import { WebDocsService } from './web-docs.service';

it('adds an uploaded document to the club that it was uploaded for', async () => {
  // Starts as an empty list because with undefined the service would call `load`, which needs a
  // socket request that the stub lacks.
  const held = new BehaviorSubject<SiteDocument[] | undefined>([]);
  const stored = new Subject<SiteDocument>();
  let club = 'saltmarsh';
  TestBed.configureTestingModule({
    providers: [
      { provide: ClubService, useValue: { getCurrentClub: () => ({ club }), createClubState: () => held } },
      { provide: HttpService, useValue: { postFile: () => stored } },
      { provide: ToastService, useValue: {} },
      { provide: UserAccountService, useValue: { getCurrentUser: () => ({}) } },
      { provide: WebsocketService, useValue: {} },
    ],
  });
  const service = TestBed.inject(WebDocsService);
  const upload = async (leavesFor: string) => {
    const uploading = service.uploadFile(new File(['%PDF-'], 'rules.pdf'), 'Rules', 1);
    // `uploadFile` has already noted the old club and subscribed to `stored` before its first
    // await. A plain Subject doesn't replay, so emitting earlier would leave the upload waiting.
    club = leavesFor;
    stored.next({ id: 5 } as unknown as SiteDocument);
    await uploading;
  };
  await upload('tern');
  expect(held.value).toEqual([]);
  // The club is already "tern" when this upload starts, so the comparison matches and the document
  // is added.
  await upload('tern');
  expect(held.value).toHaveLength(1);
});
