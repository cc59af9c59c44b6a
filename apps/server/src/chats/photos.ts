/** The photos in the demo’s chats, by the names that the scripts use. */
const scenes: Record<string, string> = {
  trophy: `${drawWall('#3b2f4a', '#5a4a6e')}<path d="M0 330h640v150H0z" fill="#7a5237"/><g fill="#e2b33c"><path d="M240 90h160c0 110-30 160-80 160s-80-50-80-160z"/><path d="M300 245h40v55h-40zM262 300h116v30H262z"/></g><path d="M240 112h-46c0 60 20 84 60 88M400 112h46c0 60-20 84-60 88" fill="none" stroke="#e2b33c" stroke-width="14"/><path d="M268 110c2 60 12 92 30 110" fill="none" stroke="#fbe7a8" stroke-width="10" stroke-linecap="round"/><path d="M282 308h76v14h-76z" fill="#6d4d10"/>`,
  sock: `${drawWall('#dfe7e2', '#c8d6cf')}<path d="M0 360h640v120H0z" fill="#a7b9ae"/><g stroke="#27506b" stroke-width="4"><path d="M190 90h80v170l70 60c24 22 2 62-32 56l-92-26c-20-6-26-20-26-40z" fill="#3d7ea6"/><path d="M350 110h80v170l70 60c24 22 2 62-32 56l-92-26c-20-6-26-20-26-40z" fill="#3d7ea6"/></g><path d="M190 106h80M190 126h80M350 126h80M350 146h80" stroke="#fff" stroke-width="9"/>`,
  boots: `${drawWall('#e9dfd2', '#d3c3ae')}<path d="M0 340h640v140H0z" fill="#8b6b4c"/><g><path d="M120 190c50 20 70 20 96-2l20 62 92 40c26 12 20 50-8 50H130c-14 0-20-10-20-24z" fill="#1d2429"/><path d="M350 200c50 20 70 20 96-2l20 62 72 34c26 12 20 46-8 46H360c-14 0-20-10-20-24z" fill="#26313a"/></g><path d="M240 258l-22 20M262 268l-22 20M470 268l-22 20M492 278l-22 20" stroke="#f26a21" stroke-width="7" stroke-linecap="round"/><path d="M130 344h14v16h-14zM190 344h14v16h-14zM250 344h14v16h-14zM300 344h14v16h-14zM370 344h14v16h-14zM430 344h14v16h-14zM500 344h14v16h-14z" fill="#d8d2c8"/>`,
  barbecue: `${drawSky()}<path d="M0 300h640v180H0z" fill="#5f9b54"/><path d="M210 230h220c0 70-50 100-110 100s-110-30-110-100z" fill="#22262b"/><path d="M200 222h240v14H200z" fill="#8a8f96"/><path d="M260 322l-34 110M380 322l34 110M320 330v90" stroke="#22262b" stroke-width="10"/><g fill="#9c4a2f"><rect x="230" y="204" width="60" height="18" rx="9"/><rect x="300" y="204" width="60" height="18" rx="9"/><rect x="370" y="204" width="50" height="18" rx="9"/></g><path d="M270 190c-14-30 16-44 2-74M340 190c-14-30 16-44 2-74M400 190c-14-30 16-44 2-74" fill="none" stroke="#fff" stroke-width="9" stroke-linecap="round" opacity=".7"/>`,
  pitch: `${drawSky()}<path d="M0 220h640v260H0z" fill="#3d8a55"/><path d="M80 220h90L40 480h-160zM260 220h90l10 260H230zM440 220h90l180 260H560z" fill="#4a9a62"/><path d="M0 250h640M320 250v230M210 250l-60 110h340l-60-110" fill="none" stroke="#f3f7ee" stroke-width="5"/><path d="M250 250v-70h140v70" fill="none" stroke="#fff" stroke-width="8"/>`,
  court: `<path d="M0 0h640v480H0z" fill="#39606b"/><path d="M0 210h640v270H0z" fill="#c98a4b"/><path d="M60 480l120-220h280l120 220M200 260c30 60 210 60 240 0" fill="none" stroke="#fff" stroke-width="6"/><path d="M316 60h8v200h-8z" fill="#e8ecee"/><ellipse cx="320" cy="86" rx="44" ry="12" fill="none" stroke="#f26a21" stroke-width="8"/><path d="M280 92l14 52h52l14-52" fill="none" stroke="#fff" stroke-width="4"/><path d="M0 0h640v30H0z" fill="#2a4750"/>`,
  document: `<path d="M0 0h640v480H0z" fill="#eef1ee"/><path d="M200 50h180l70 70v310H200z" fill="#fff" stroke="#b9c3bd" stroke-width="5"/><path d="M380 50v70h70" fill="#dfe6e1" stroke="#b9c3bd" stroke-width="5"/><path d="M236 170h178M236 206h178M236 242h130M236 300h178M236 336h178M236 372h90" stroke="#93a099" stroke-width="11" stroke-linecap="round"/><path d="M236 112h90" stroke="#7b1e3e" stroke-width="17" stroke-linecap="round"/>`,
};

/** Returns a photo by its name, or undefined if there is none. */
export function drawChatPhoto(name: string): string | undefined {
  // Only the object’s own keys count as photos. A plain lookup of `toString` or `constructor`
  // would find a function inherited from `Object.prototype`, and its text would end up inside the
  // SVG instead of the caller getting undefined.
  const scene = Object.hasOwn(scenes, name) ? scenes[name] : undefined;
  // An unknown name passes through `&&` as undefined. The scenes are bare shapes, so this wrapper
  // supplies the namespace, without which a browser doesn’t draw a standalone SVG file, and the
  // 640 by 480 area that their coordinates assume. No width or height is set, so the picture can
  // scale.
  return scene && `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 480">${scene}</svg>`;
}

/**
 * `scenes` calls this while the module loads, before execution gets here. That works because
 * function declarations are hoisted; a `const` with an arrow function would throw a
 * ReferenceError. The same goes for `drawSky`.
 */
function drawWall(darkColour: string, lightColour: string): string {
  // Later shapes cover earlier ones in SVG. The light colour covers everything to the left of a
  // slanted line from (640, 0) to (300, 480), which leaves a dark triangle at the lower right. A
  // scene must start with its wall, or the wall would hide its objects.
  return `<path d="M0 0h640v480H0z" fill="${darkColour}"/><path d="M0 0h640L300 480H0z" fill="${lightColour}"/>`;
}

function drawSky(): string {
  // The hills end in a straight edge at y = 260. In `pitch`, the grass starts at 220 and hides
  // that edge.
  return '<path d="M0 0h640v480H0z" fill="#9fcbe2"/><path d="M0 200c90-40 180-10 260-30s160-30 380 0v90H0z" fill="#6f9a86"/>';
}
