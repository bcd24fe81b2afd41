// `npm run pictures [pattern] [look]` writes each scene whose name matches into build/pictures, in each look.
import { startVirtualDesktop } from '../desktop/virtualDesktop.ts';
import { SCENES } from './scenes.ts';
import { accessibilityFaults, LOOKS, type Look, openStudio } from './studio.ts';

const [pattern = '', onlyLook] = process.argv.slice(2);
const scenes = SCENES.filter(({ name }) => new RegExp(pattern).test(name));
/**
 * Without a second argument every look stays in the list.
 */
const looks = (Object.keys(LOOKS) as Look[]).filter((look) => !onlyLook || look === onlyLook);

const desktop = await startVirtualDesktop({ sound: true });
try {
  const { orvane, show } = await openStudio(desktop);
  // The looks are the outer round: all chosen scenes in one look, then all in the next.
  for (const [scene, look] of looks.flatMap((each) => scenes.map((one) => [one, each] as const))) {
    const path = `build/pictures/${scene.name}.${look}.png`;
    // The picture comes before the check, so a scene with faults still leaves one. A scene that
    // throws becomes a fault of its own and the round goes on.
    const faults = await show(scene, look)
      .then(async (page) => page.screenshot({ path }).then(() => accessibilityFaults(page)))
      .catch((failure) => [String(failure)]);
    console.log([path, ...faults].join('\n  '));
    // Sets the code without exiting, so the remaining scenes still run and the desktop is stopped.
    if (faults.length > 0) process.exitCode = 1;
  }
  await orvane.quit();
} finally {
  await desktop.stop();
}
