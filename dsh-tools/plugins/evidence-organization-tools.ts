// Lets the model read the files of a case to put the evidence in order.
import { createReadingPlugin, PARTY_ROLE_SCHEMA } from '../readingTool.ts';

export default createReadingPlugin({
  name: 'evidence_organization',
  route: 'evidence.organization',
  description:
    '读取本地卷宗材料，用于梳理证据、编制证据清单和证明目的。读不了的材料会列在结果中，请如实告知用户。拿到内容后由你完成梳理。',
  properties: { identity: PARTY_ROLE_SCHEMA },
});
