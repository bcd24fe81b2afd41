// Starts the stand-in cloud by hand: `npm run cloud [port]`. It forgets everything when it ends.
import { startStandInCloud } from './standInCloud.ts';

const cloud = await startStandInCloud(Number(process.argv[2] ?? 8790));
cloud.received = null;
console.log(`The stand-in cloud is listening. Start Orvane with:

  ORVANE_API_URL=${cloud.url} ORVANE_AUTH_URL=${cloud.url} scripts/start
`);
