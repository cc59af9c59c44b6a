import { TestBed } from '@angular/core/testing';
import { beforeEach, expect, it, vi } from 'vitest';
import { shopOf } from '../../../../../../server/src/payments/products/shop';
import { signIn } from '../../../../../../server/src/testing/device';
import { ProductEditingService } from './product-editing.service';

beforeEach(() => vi.useFakeTimers());

async function open(name: string) {
  const device = await signIn(name);
  const editing = TestBed.inject(ProductEditingService);
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(7000);
  const products = [...shopOf(device.world)('saltmarsh').products.values()];
  const running = Math.max(...products.map(({ clubSeasonId }) => clubSeasonId));
  const earlier = products.find(({ clubSeasonId }) => clubSeasonId < running)!;
  return { editing, running, earlier };
}

it('edits a product of an earlier season in that season, and begins new ones in the one that runs', async () => {
  const { editing, running, earlier } = await open('Gwenllian Prys-Abercrombie');
  expect(await editing.load(String(earlier.stripeProductId))).toMatchObject({
    currentSeason: { clubSeasonId: earlier.clubSeasonId },
  });
  expect(await editing.load('membership')).toMatchObject({ currentSeason: { clubSeasonId: running } });
});

it('lets a treasurer add products, but not change them', async () => {
  const { editing, earlier } = await open('Bo Li');
  expect(await editing.load('membership')).toHaveProperty('product');
  expect(await editing.load(String(earlier.stripeProductId))).toBe(false);
});
