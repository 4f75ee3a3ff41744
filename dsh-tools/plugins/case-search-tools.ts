// Lets the model search a database of court cases.
import { createHostPlugin } from '../hostTool.ts';

/**
 * Declares a tool that posts its search fields to the host and returns the host's answer. No field
 * is marked as required, since either `query` or `case_no` is enough; only the description tells
 * the model this. The plug-in itself doesn't check the page limits.
 */
export default createHostPlugin({
  face: 'documentReadingTools',
  route: 'case.search',
  name: 'case_search',
  description: '检索裁判案例数据库，查找类案或指定案号的文书。query 与 case_no 至少填一个。',
  properties: {
    query: { type: 'string', description: '关键词，不超过 500 字' },
    case_no: { type: 'string', description: '案号' },
    court: { type: 'string', description: '审理法院' },
    case_type: { type: 'string', description: '案件类型，如民事、刑事、行政' },
    document_type: { type: 'string', description: '文书类型，如判决书、裁定书' },
    judgment_date_start: { type: 'string', description: '裁判日期起，如 2023-01-01' },
    judgment_date_end: { type: 'string', description: '裁判日期止，如 2023-12-31' },
    page: { type: 'integer', minimum: 1, description: '页码，默认 1' },
    page_size: { type: 'integer', minimum: 1, maximum: 20, description: '每页条数，默认 10' },
  },
});
