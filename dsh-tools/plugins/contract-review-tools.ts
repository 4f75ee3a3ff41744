// Lets the model read contracts to review them.
import { createReadingPlugin, PARTY_ROLE_SCHEMA } from '../readingTool.ts';

export default createReadingPlugin({
  name: 'contract_review',
  route: 'contract.review',
  description: '读取本地合同的全文，用于审核条款、识别风险并提出修改意见。拿到内容后由你完成审核。',
  properties: { identity: PARTY_ROLE_SCHEMA },
});
