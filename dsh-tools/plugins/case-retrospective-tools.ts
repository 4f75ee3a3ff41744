// Lets the model read the files of a closed case to look back on how it was handled.
import { createReadingPlugin, PARTY_ROLE_SCHEMA } from '../readingTool.ts';

export default createReadingPlugin({
  name: 'case_retrospective',
  route: 'case.retrospective',
  description: '读取已结案件的本地材料，用于复盘办案过程、裁判理由和得失。拿到内容后由你完成复盘。',
  properties: {
    identity: PARTY_ROLE_SCHEMA,
    monitoringType: { type: 'string', description: '复盘的类型或角度；不超过 50 字' },
  },
});
