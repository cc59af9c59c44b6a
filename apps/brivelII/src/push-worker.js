// Shows push messages also while no page of the app is open, and leads back to the app.

self.addEventListener('activate', (event) => {
  event.waitUntil(self.clients.claim());
});

self.addEventListener('push', (event) => {
  event.waitUntil(show(event.data));
});

self.addEventListener('notificationclick', (event) => {
  event.notification.close();
  event.waitUntil(open(event.notification.data));
});

async function show(message) {
  try {
    const { title, body, customData } = message.json().data;
    const icon = 'assets/gfx/push-icon.png';
    await self.registration.showNotification(title, { body, icon, data: JSON.parse(customData) });
  } catch (error) {
    console.warn('This push message can not be read', error);
  }
}

async function open(data) {
  const path = pathOf(data?.ch);
  if (!path) return;
  const windows = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
  for (const client of windows) {
    try {
      await client.focus();
      return;
    } catch {
      // Another window may take it.
    }
  }
  await self.clients.openWindow(`${path}?fW=true`);
}

/** Says the same as `pushTarget` in the app, which this file can't import. The list of notifications needs no page. */
function pathOf(ch) {
  if (typeof ch !== 'string' || !ch || ch.includes('noti')) return undefined;
  // What is no page opens from their list.
  if (/^(contact|email|join|login|settings):/.test(ch)) return '/app/notifications';
  const last = ch.split(/[/:]/).at(-1);
  let path = ch.startsWith('#') ? `/app/${ch.slice(1)}` : ch;
  if (ch.startsWith('#chats/open/')) path = `/app/chats/open/${last}`;
  else if (ch.includes('calendar/events/')) path = `/app/events/open/${last}`;
  else if (ch.startsWith('connect:strivo:')) path = `/app/club/team/${last}`;
  // It came from outside, and leads to a page of the app or nowhere.
  return /^\/app\/(?!\/)[^\\\s]*$/.test(path) ? path : undefined;
}
