// Pretends to read scanned documents: apart from the file's name, the text is always the same.
import { errorReply, type ServiceGroup } from '../service.ts';

export const materials: ServiceGroup = {
  token: 'bearer',
  services: {
    async 'POST /morvelin/api/bank/agents/element-documents/materials/extract'({ form }) {
      const file = (await form()).get('file');
      if (!(file instanceof File)) return errorReply(422);
      return {
        extracted_text: `《${file.name}》云端识别全文\n甲方应当在验收合格后三十日内付清货款，逾期按日支付万分之五的违约金。`,
      };
    },
  },
};
