// A lint rule for what browsers only allow during a tap, such as opening a window. If the app has waited for the server
// before, Safari and Firefox refuse, and nothing happens. The services of the area `platform` then ask for another tap,
// so all other code has to use them.

/** What to use instead of each method or field, by the type to which it belongs. */
const REPLACEMENTS = {
  Window: { open: 'SafariViewControllerService' },
  Navigator: { clipboard: 'ClipboardService', share: 'ShareService' },
  Notification: { requestPermission: 'WebPushService' },
  HTMLInputElement: {
    click: 'CameraService.chooseFilesIn()',
    showPicker: 'CameraService.chooseFilesIn() or openDatePicker()',
  },
};

export default {
  create(context) {
    const { parserServices } = context.sourceCode;

    return {
      MemberExpression({ object, property }) {
        const owners = Object.keys(REPLACEMENTS).filter((owner) => property.name in REPLACEMENTS[owner]);
        if (!owners.length) return;

        const typeNames = namesOf(parserServices.getTypeAtLocation(object));
        // The type of the class `Notification` itself has no name.
        const owner = owners.find((name) => typeNames.includes(name) || object.name === name);
        if (owner) {
          const message = `Use ${REPLACEMENTS[owner][property.name]}: browsers only allow this during a tap.`;
          context.report({ node: property, message });
        }
      },
    };
  },
};

/** Returns the name of a type, or the names of all types that it combines: `HTMLInputElement | undefined`. */
function namesOf(type) {
  return type.isUnionOrIntersection() ? type.types.flatMap(namesOf) : [type.symbol?.name];
}
